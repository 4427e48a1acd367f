# Prints the folders on the way to some files in which something came or went within so many minutes, but for those that
# only the user and root can change. Fails where it can't tell.
#
# Goes to each file step by step, as links on the way lie in further folders. All of them are looked at afterwards, the
# inner ones first: so nothing can change behind this look.
me=$1 group=$2 minutes=$3 use=$4 here=$5
shift 5

# Those of root and the user only they can change, but a container may have got them, as with a folder of logs or all
# that lies around it, and its root is anybody.
boxes=
case $use in
  *shown) boxes='/opt/?*' ;;
  unclear) boxes='/?*' ;;
esac

# What the kernel shows is new at each look. To BSDs each begun minute counts as a whole one.
changed() {
  for age in -cmin -mmin; do
    find "$@" ! -path '/proc/*' \
      '(' ! -user "$me" ! -user 0 -o -perm -020 ! -group "$group" -o -perm -002 \
      -o -path '/var/log/?*' -o -path '/?*/?*/log[/s]*' -o -path "$boxes" ')' \
      '(' $age "-$minutes" -o $age "$minutes" ')' 2>/dev/null && break
  done
}

seen=
for way do
  case $way in /*) ;; *) way=$here/$way ;; esac
  at= links=0
  while [ "$way" ] && [ $links -lt 40 ]; do
    case //$seen in *"//$at//"*) ;; *) seen=$at//$seen ;; esac
    step=${way%%/*}
    way=${way#"$step"}
    way=${way#/}
    case $step in
      '' | .) continue ;;
      ..) at=${at%/*}; continue ;;
    esac
    [ -L "$at/$step" ] || { at=$at/$step; continue; }
    # The folders of a process need not be what these links say, and may be others in a moment.
    case $at in */proc/*) printf '%s\n' "$at/$step"; break ;; esac
    # Its name may end with a new line.
    link=$(readlink -n "$at/$step"; echo .)
    way=${link%.}/$way links=$((links + 1))
    case $way in /*) at= ;; esac
  done
  [ "$use" != 'all shown' ] || changed "$at" -type d
done

set --
while [ "$seen" ]; do
  set -- "$@" "${seen%%//*}/"
  seen=${seen#*//}
done
changed "$@" -maxdepth 0
