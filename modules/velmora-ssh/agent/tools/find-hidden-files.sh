# Prints the home directory first, then what names lead to, each behind the number of its file:
#
#   3 /etc/shadow   leads there
#   3?/tmp/x        a way that ends in a closed folder, a pattern for what lies elsewhere, a pipe that never ends, a
#                   project that could start a program, or a folder in which something came or went
#   3--r            a name that would pass for an option

[ "$(readlink -f /)" = / ] || exit 3
printf '%s\n' "$(readlink -f ~)"

# Who is in this group counts as the user: that is his own, if nobody else is in it, and else root's. Web servers are often
# members of it, or it is theirs: then no list of members names them.
group=0 own=$(id -g) name=$(id -un)
others=$({ getent passwd || echo ":::$own:"; } | grep -v "^$name:" | grep "^[^:]*:[^:]*:[^:]*:$own:")
if [ "$(id -gn)" = "$name" ] && [ -z "$others" ]; then
  case $(getent group "$own") in *: | *:"$name") group=$own ;; esac
fi

# Takes the minutes, then names.
changedFolders() {
  within=$1
  shift
  $as sh -c "$findChangedFolders" sh "$(id -u)" "$group" "$within" "$use" "$PWD" "$@" || pwd
}

# Takes the number of a file, how it is used, "sudo -n" for one that root reads, and its name, or the names that a pattern
# stands for.
look() {
  number=$1 use=$2 as=$3
  shift 3
  if [ "$minutes" ]; then
    [ ! "$as" ] || $as sh -c : 2>/dev/null || as=
    changedFolders "$minutes" "$@" | sed "s/^/$number?/"
    return
  fi
  case $use in
    linux)
      case $(uname) in Linux | Darwin) ;; *) echo "$number?$(uname)" ;; esac
      return
      ;;
    project | compared)
      as=
      for file do
        # Whoever may ever write on the way could put another project there for a moment.
        { (inspectProject "$file" "$use"; exit 0) || pwd; changedFolders "$ever" "$file/."; } 2>/dev/null | sed "s/^/$number?/"
      done
      return
      ;;
  esac
  if [ "$as" ] && ! $as readlink -f / >/dev/null 2>&1; then
    # Sudo may allow the command all the same.
    [ "$use" = named ] || ! $as -l >/dev/null 2>&1 ||
      for file do [ -e "$file" ] || printf '%s?%s\n' "$number" "$file"; done
    as=
  fi

  # They would be options of this look, too, and by a "!" find shows all but what is asked for.
  for file do
    case $file in [-@+!]*) printf '%s-%s\n' "$number" "$file"; return ;; esac
  done
  [ "$use" != named ] || return
  # Awk takes them for variables to set, and by one of them some show the memory.
  for file do
    case $use$file in *shown[!/.~]*=*) printf '%s-%s\n' "$number" "$file"; return ;; esac
  done

  # Old tools take one name at a time.
  { $as readlink -f -- "$@" || for file do $as readlink -f -- "$file"; done; } 2>/dev/null | sed "s/^/$number /"
  for file do
    # In place of a file that isn't there gzip takes one that is called almost like it.
    $as test -e "$file" || for end in .gz -gz .z -z .Z; do
      ! $as test -L "$file$end" || $as readlink -f -- "$file$end"
    done | sed "s/^/$number /"
    if $as test -p "$file"; then printf '%s?%s\n' "$number" "$file"; fi
    [ "$use" = unclear ] || ! { $as test -c "$file" || $as test -b "$file"; } || printf '%s?%s\n' "$number" "$file"
    [ ! -L "$file" ] || $as readlink -f -- "$file" >/dev/null 2>&1 || printf '%s?%s\n' "$number" "$(readlink -- "$file")"
  done
  [ "$use" = 'all shown' ] || return

  for file do
    case $file in *'/*') printf '%s?%s\n' "$number" "$file" ;; esac
    file=$($as readlink -f -- "$file") || continue
    {
      $as find -L "$file" -type f -exec sh -c 'for file do [ ! -r "$file" ] || printf "%s\n" "$file"; done' sh {} +
      # Some open what isn't a plain file, too, and follow links, which may lead through a process to something else.
      $as find "$file" ! -type f ! -type d ! -type s ! -type l -exec echo /dev \;
      $as find "$file" -type l -exec sh -c 'real=$(readlink -f "$1"); [ ! -e "$1" ] || [ "$1" -ef "$real" ] || real=/proc; printf "%s\n" "$real"' sh {} \;
    } 2>/dev/null | sed "s/^/$number /"
  done
}
