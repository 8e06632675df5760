interface Debians {
  /** Starts the engine with whatever this computer's administrator has set for every browser. */
  readonly launcher: string
  /** Where that is set, each file a piece of shell. */
  readonly settings: string
  readonly engine: string
}
const debians: Debians = {
  launcher: '/usr/bin/chromium',
  settings: '/etc/chromium.d',
  engine: '/usr/lib/chromium/chromium',
}

/**
 * For the shell: runs the engine that it is given as `$0`.
 *
 * Where the person's locale isn't installed here, or there is none, it would find no file whose name has more than ASCII
 * letters. It keeps their language.
 *
 * A proxy that is set for every browser would count more than the way by which pages reach this computer's server as its
 * owner: the person would be signed out of their own computer. The app has the system's proxy from the desktop. A port for
 * debugging would give the app's pages to every user of the computer.
 *
 * Where it crashes, all that its pages show would stay on the disk.
 */
export const startScript = ({ launcher, settings, engine } = debians) => `
  ulimit -Sc 0
  [ "$(locale charmap 2>/dev/null)" = UTF-8 ] || export LANGUAGE="\${LANGUAGE:-\${LC_ALL:-$LANG}}" LC_ALL=C.UTF-8
  [ "$0" -ef '${launcher}' ] && [ -x '${engine}' ] || exec "$0" "$@"
  export CHROMIUM_FLAGS= CHROME_WRAPPER='${launcher}' CHROME_DESKTOP=chromium.desktop
  for file in '${settings}'/*; do
    case $file in *README | *.dpkg* | *'*') ;; *) . "$file" ;; esac
  done
  for flag in $CHROMIUM_FLAGS; do
    case $flag in --*proxy* | --disable-extensions* | --remote-debugging*) ;; *) set -- "$flag" "$@" ;; esac
  done
  exec '${engine}' "$@"`
