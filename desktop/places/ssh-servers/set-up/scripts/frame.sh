# What all scripts share. Before it stand their values; `root` is the install's folder.
set -u
umask 077
# A greeting may end without a line break.
echo

# The app reads only lines that begin with "@@". Each is written by a child: once nobody reads any more, a shell would keep
# what it couldn't write, and hand it on with the next value that it reads, as with a path to remove.
say() { (printf '@@%s\n' "$*") 2>/dev/null; }
fact() { say "fact $1=$2"; }
fail() {
  say "fail $1 $(printf '%s' "$2" | LC_ALL=C tr '\r\n' '  ' | LC_ALL=C cut -c 1-600)"
  exit 1
}

have() { command -v "$1" >/dev/null 2>&1; }

# Fetches an address into a file. A line that stands still is given up.
get() {
  if have curl; then
    curl -fsSL --connect-timeout 20 --speed-limit 51200 --speed-time 30 --max-time 900 \
      --retry 3 --retry-delay 3 -o "$2" "$1"
  elif have wget; then
    wget -q -T 30 -t 4 -O "$2" "$1"
  else
    return 1
  fi
}

# Whether another user's program listens at a port. It can say of itself what it likes.
is_anothers() {
  if [ -r /proc/net/tcp ]; then
    # Of those that listen (0A), the ones that this machine's 127.0.0.1 leads to.
    cat /proc/net/tcp /proc/net/tcp6 2>/dev/null | awk -v port="$(printf ':%04X' "$1")" -v me="$(id -u)" '
      $4 == "0A" && $2 ~ ("^(0+|(0+FFFF0000)?0100007F)" port "$") && $8 != me { found = 1 }
      END { exit !found }'
  else
    # It lists only what is the person's own.
    have lsof && nc -z 127.0.0.1 "$1" >/dev/null 2>&1 &&
      [ -z "$(lsof -nP -a -u "$(id -u)" -iTCP:"$1" -sTCP:LISTEN -t 2>/dev/null)" ]
  fi
}

# What the person's own server at a port says of itself. A proxy of theirs can't ask there.
health() {
  if is_anothers "$1"; then
    return 1
  elif have curl; then
    no_proxy=127.0.0.1 curl -fs -m 3 "http://127.0.0.1:$1/api/health" 2>/dev/null
  elif have wget; then
    no_proxy=127.0.0.1 wget -q -T 3 -t 1 -O - "http://127.0.0.1:$1/api/health" 2>/dev/null
  fi
}
is_ours() { case $1 in *'"app":"marlzelk"'*) ;; *) return 1 ;; esac }

install_id() { head -c 64 "$root/install-id" 2>/dev/null | LC_ALL=C tr -cd '0-9a-f'; }

# The user's own service manager is found through it, and a session without a terminal may lack it.
find_user_services() {
  XDG_RUNTIME_DIR=${XDG_RUNTIME_DIR:-/run/user/$(id -u)}
  export XDG_RUNTIME_DIR
}
lingers() {
  linger=$(loginctl show-user "$(id -un)" --property=Linger 2>/dev/null) || linger=
  linger=${linger#Linger=}
  printf '%s' "${linger:-unknown}"
}
