# Looks a machine over. It changes nothing but to make the install's folder. Before it: `port`, `version`.
os=$(uname -s)

libc() {
  for loader in /lib/ld-musl-*; do
    if [ -e "$loader" ]; then echo musl && return; fi
  done
  echo glibc
}

free_mb() {
  # The file system's own name may hold blanks: the free room stands before the per cent.
  df -Pk "$root" 2>/dev/null | awk 'NR == 2 { for (i = 4; i < NF && $i !~ /%$/; i++); print int($(i - 1) / 1024) }'
}

reclaimable_mb() {
  {
    old_versions "$version"
    if [ -e "$root/npm-cache" ]; then printf '%s\n' "$root/npm-cache"; fi
  } | while IFS= read -r path; do du -sk "$path" 2>/dev/null; done | awk '{ sum += $1 } END { print int(sum / 1024) }'
}

runs_programs() {
  program=$root/.exec-check
  rm -f "$program"
  if { printf '#!/bin/sh\necho ok\n' >"$program" && chmod 700 "$program"; } 2>/dev/null; then
    if [ "$("$program" 2>/dev/null)" = ok ]; then echo yes; else echo no; fi
  else
    echo unknown
  fi
  rm -f "$program"
}

first_of() {
  for program in "$@"; do
    if have "$program"; then echo "$program" && return; fi
  done
  echo none
}
yes_if() { if "$@" >/dev/null 2>&1; then echo yes; else echo no; fi; }

installed() {
  about=$root/current/node_modules/marlzelk/package.json
  if [ -e "$about" ]; then
    sed -n 's/^ *"version": *"\([A-Za-z0-9.+-]*\)".*/\1/p' "$about" | head -n 1
  else
    echo none
  fi
}

mkdir -p "$root" 2>/dev/null
fact os "$os"
fact arch "$(uname -m)"
fact home "$HOME"
fact user "$(id -un)"
fact uid "$(id -u)"
fact libc "$(libc)"
fact disk_mb "$(free_mb)"
fact reclaim_mb "$(reclaimable_mb)"
fact exec "$(runs_programs)"
fact install_id "$(install_id)"
fact node "$(if have node; then node --version 2>/dev/null | head -n 1; else echo none; fi)"
fact docker "$(yes_if have docker)"
fact fetch "$(first_of curl wget)"
fact sha "$(first_of sha256sum shasum)"
fact tar "$(yes_if eval 'have tar && have gzip')"
if [ "$os" = Linux ]; then
  find_user_services
  fact systemd_user "$(yes_if systemctl --user show-environment)"
  fact linger "$(lingers)"
fi
fact tailscale "$(yes_if have tailscale)"
fact installed "$(installed)"
kept=$(cat "$root/port" 2>/dev/null)
kept=${kept:-none}
fact port "$kept"
if [ "$kept" != none ]; then port=$kept; fi
fact running "$(yes_if is_ours "$(health "$port")")"
say done
