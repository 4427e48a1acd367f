# Git starts programs that the settings of a project name, and shows files that its links lead to. These functions print
# whatever could make it do that, and also something where they can't tell: what fails in front of a filter prints a line
# that gets through.

git() { GIT_ALLOW_PROTOCOL=none command git -c core.fsmonitor=false "$@"; }

# Any others may start programs or fetch what is missing.
plainSections='core|user|pull|push|lfs|credential|http|((remote|branch|submodule|lfs|credential|http) "[^"\]*")'
plainNames='repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|sharedrepository|sshcommand|url|pushurl|fetch|remote|merge|rebase|ff|default|name|email|active|helper|access|extraheader'
plainSettings="^[[:space:]]*(\\[($plainSections)]|($plainNames) *=.*|[#;].*)?\$"

# It shows what it finds there as its own notes, whatever file that is, and some of them lead to other folders: on a Mac
# in capitals, too.
ownFiles='HEAD|[A-Z]+_[A-Z_]+|config|description|index|packed-refs|shallow|branches|hooks|info|lfs|logs|objects|refs'

# For the folder that this is in: git opens and follows whatever lies here, also above a project that it can't make sense
# of.
findStrange() {
  # A folder with this name in it is one of git's own.
  ls -d HEAD
  [ -e .git ] || return
  [ -O .git ] && [ ! -L .git ] && [ -f .git/config ] && [ ! -L .git/config ] || { pwd; return; }
  { ls -A .git || echo .; } | grep -vxE "$ownFiles"
  find .git -path .git/hooks -prune -o '(' ! -type f ! -type d -o -perm -2 -o -perm -020 ! -group "$group" \
    -o -path '*/info/alternates' ')' -print || pwd
  grep -ivE "$plainSettings" .git/config
  [ $? = 1 ] || pwd
}

# Takes a folder of the project, and whether git compares its files with their last state.
inspectProject() {
  # What can't be looked at here may still be seen by git, and others may change what is theirs in the meantime.
  git version >/dev/null && cd -P -- "$1" && [ -O . ] || { pwd; return; }
  strange=$(until findStrange; [ "$(pwd)" = / ]; do cd .. || { pwd; break; }; done) || strange=.
  [ -z "$strange" ] || { pwd; return; }
  up=$(git rev-parse --show-cdup) || { pwd; return; }
  # A "+" marks a list of further people, who may write there.
  { ls -ld . "./$up" "./$up.git" || echo +; } | grep '^[^ ]*+'
  cd "./$up" || { pwd; return; }
  # Older versions of git show parts of what these lead to.
  find . '(' -name '.git*' -o -name .mailmap ')' -type l
  [ "$2" = compared ] || return
  # Python looks for the user's own filters in the project first.
  { git config --get-regexp '^filter\.' || [ $? = 1 ] || echo .; } | grep -v '^filter\.lfs\.'
  # Without that one its files seem to have changed.
  git ls-files ':(attr:filter=lfs)' || pwd
  # Git works in the projects within this one, too. A made-up list of files may lead out of it.
  { git ls-files -s || echo 160000; } | grep ^160000
  find . -path './*/.git'
  { git ls-files || echo /; } | grep -E '(^"?|/)([.][.])?/'
}
