# Set-up shared by ./start and ./test, read into them.

# Else npm and the build keep compiled code in the system's shared folder, where other users could put their own.
export NODE_COMPILE_CACHE="$PWD/node_modules/.cache/compiled"

stop_with() {
  printf '%s\n' "$@" >&2
  exit 1
}

can_install() { [ "$(id -u)" = 0 ] && command -v apt-get >/dev/null; }

apt_install() {
  apt-get update -q >&2
  DEBIAN_FRONTEND=noninteractive apt-get install -qy --no-install-recommends "$@" >&2
}

# Runs a function while no other start does (a lock): the one before may still be at work, as that of a phone which has lost
# its line. The lock is the system's, on this folder, and ends with this process, however that ends. What the function runs
# may live on, and so doesn't get it.
in_turn() {
  {
    # 1: taken. Anything else: there are no locks here, as on NFS, and two starts at once may fail.
    flock -n 9 2>/dev/null || [ $? != 1 ] || {
      echo 'Waiting for another start ...' >&2
      flock 9 || :
    }
    tidy_up
    "$@" 9<&-
  } 9<.
}
# macOS has no such program.
command -v flock >/dev/null || flock() { perl -e 'open F, "<&=9"; exit !flock F, @ARGV > 1 ? 6 : 2' -- "$@"; }

# Packages and page are made beside the old ones, and take their place only when they are whole. `made-from` tells what of:
# times of files say little after a checkout, or under a clock that was wrong. Each start has a folder of its own, as what a
# killed one ran may still write into the last.
new=.tools/new-$$
made_from() { cat "$1/made-from" 2>/dev/null || :; }

put_in_place() {
  echo "$2" >"$new/$1/made-from"
  mkdir -p .tools/old
  if [ -d "$1" ]; then mv "$1" .tools/old; fi
  mv "$new/$1" .
  tidy_up
}

# Killed between the two moves, a start has left only the old one. All else in there is of no use any more.
tidy_up() {
  for each in node_modules dist; do
    if [ ! -d $each ] && [ -d .tools/old/$each ]; then mv .tools/old/$each .; fi
  done
  # The marks first: what is deleted by half must not pass for whole.
  rm -rf .tools/old/*/made-from .tools || :
}

# npm's packages, as the lock file names them. They bring the right Node.js on Linux.
install_packages() {
  wanted=$(cksum <package-lock.json)
  if [ "$(made_from node_modules)" = "$wanted" ]; then return; fi
  if ! command -v npm >/dev/null; then
    if can_install; then apt_install npm ca-certificates; else stop_with 'Velmora needs npm. Install Node.js 24 with npm, then start again.'; fi
  fi
  echo 'Installing packages ...' >&2
  # Without the prefix, a folder above could have its own settings for npm.
  if ! { mkdir -p "$new" && cp package.json package-lock.json .npmrc "$new" && bring_current_npm &&
    npm ci --prefix "$new" --no-audit --no-fund --loglevel error >&2; }; then
    tidy_up
    stop_with 'The packages could not be installed. Start again once that is mended.' \
      'After an update, the version from before still starts: its packages are untouched.'
  fi
  put_in_place node_modules "$wanted"
}

build_page() {
  sources=$(find index.html entry.tsx ./*.json vite.config.ts public assets scripts \
    contract platform core session ui routes hosts terminal tools sftp ai sync settings modules/velmora-terminal \
    -type f ! -name '*.test.ts' 2>/dev/null | LC_ALL=C sort | xargs cksum | cksum)
  if [ "$(made_from dist)" = "$sources" ]; then return; fi
  echo 'Building the page ...' >&2
  node=$(node_24)
  # Not by npm, which looks for programs in the folders above, too. The build of a start that was killed may still go on.
  "$node" --import ./scripts/own-modules.ts node_modules/vite/bin/vite.js build \
    --outDir "$new/dist" --configLoader native --logLevel warn --bypass-lock >&2
  put_in_place dist "$sources"
}

# Debian's npm and Node.js leave out native parts that want a newer one. These serve for installing only.
bring_current_npm() {
  if [ "$(npm --version | cut -d. -f1)" -ge 11 ]; then return; fi
  case $(uname -m) in aarch64 | arm64) processor=arm64 ;; *) processor=x64 ;; esac
  [ "$(uname -s)" = Linux ] || stop_with 'Velmora needs npm 11 or newer on this system.'
  npm install --prefix "$new/npm" --no-audit --no-fund --loglevel error --engine-strict=false \
    npm@11.19.1 "node-linux-$processor@24.21.0" >&2 || return
  PATH="$PWD/$new/npm/node_modules/node-linux-$processor/bin:$PWD/$new/npm/node_modules/.bin:$PATH"
}

node_24() {
  for node in node_modules/.bin/node node; do
    if "$node" -e 'process.exit(require("crypto").argon2 ? 0 : 1)' 2>/dev/null; then
      echo "$node"
      return
    fi
  done
  stop_with 'Velmora needs Node.js 24.7 or newer on this system.'
}

find_chromium() {
  for browser in "${CHROMIUM:-}" chromium-headless-shell chromium chromium-browser google-chrome google-chrome-stable; do
    if [ -n "$browser" ] && command -v "$browser"; then return; fi
  done
  stop_with 'The browser tests need Chromium. Install it, or name it in the variable CHROMIUM.'
}

# The browsers and the real servers. Elsewhere their tests say that they are skipped, but for the browser's.
install_test_peers() {
  if can_install; then
    # Debian has one without windows, which works half as much. Ubuntu hasn't.
    command -v chromium-headless-shell >/dev/null ||
      { grep -q ^ID=debian /etc/os-release && apt_install chromium-headless-shell; } ||
      command -v chromium >/dev/null || apt_install chromium
    command -v firefox-esr >/dev/null || apt_install firefox-esr ||
      echo 'This system has no package of Firefox; its test is skipped.' >&2
    { command -v WebKitWebDriver && command -v xvfb-run && command -v xauth; } >/dev/null ||
      apt_install webkit2gtk-driver xvfb xauth ||
      echo 'This system has no package of WebKit; its test is skipped.' >&2
    lab/peers install >&2
  else
    echo 'Tests against real servers need root on Debian or Ubuntu (see lab/README.md); they are skipped here.' >&2
    find_chromium >/dev/null
  fi
}
