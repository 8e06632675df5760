# Has the system keep the server running, and waits until it answers. Before it: `port`, `keep`, `service`, `service_file`,
# `log`, `node_version`, `tries`, `tries_before`.

# It goes on to its end when nobody listens any more: a new version that doesn't answer must not stay.
trap '' HUP PIPE
user=$(id -u)

write_service() {
  { mkdir -p "${1%/*}" && printf '%s' "$service_file" >"$1.tmp" && mv -f "$1.tmp" "$1"; } ||
    fail service "Couldn't write $1"
}

start_systemd() {
  find_user_services
  write_service "$HOME/.config/systemd/user/$service"
  systemctl --user daemon-reload || fail service "systemctl --user didn't answer"
  systemctl --user enable --quiet "$service" 2>/dev/null
  systemctl --user restart "$service" ||
    fail service "$(systemctl --user status --no-pager "$service" 2>&1 | tail -n 4)"
  if have loginctl; then
    loginctl enable-linger "$(id -un)" >/dev/null 2>&1
    fact linger "$(lingers)"
  fi
}
restart_systemd() { systemctl --user restart "$service"; }
said_systemd() { journalctl --user --unit="$service" --lines=6 --no-pager --quiet 2>/dev/null | grep -v '^-- '; }

start_launchd() {
  agent=$HOME/Library/LaunchAgents/$service.plist
  write_service "$agent"
  launchctl bootout "gui/$user/$service" 2>/dev/null || launchctl bootout "user/$user/$service" 2>/dev/null
  # It answers before the server has ended, and takes no second one until then.
  left=30
  while [ "$left" -gt 0 ] && { launchctl print "gui/$user/$service" || launchctl print "user/$user/$service"; }; do
    left=$((left - 1))
    sleep 1
  done >/dev/null 2>&1
  launchctl bootstrap "gui/$user" "$agent" 2>/dev/null || launchctl bootstrap "user/$user" "$agent" ||
    fail service "launchctl couldn't start it"
}
restart_launchd() { launchctl kickstart -k "gui/$user/$service" || launchctl kickstart -k "user/$user/$service"; }
said_launchd() { :; }

answers() {
  left=$1
  while [ "$left" -gt 0 ]; do
    reply=$(health "$port")
    if is_ours "$reply"; then return; fi
    left=$((left - 1))
    sleep 2
  done
  return 1
}

# The runtimes of earlier versions, each larger than the server.
remove_other_nodes() {
  for path in "$root"/node/*; do
    if [ -d "$path" ] && [ ! -L "$path" ] && is_release "${path##*/}" && [ "${path##*/}" != "$node_version" ]; then
      rm -rf "$path"
    fi
  done
}

"start_$keep"
say step wait
if answers "$tries"; then
  rm -f "$root/.unproved"
  remove_other_nodes
  fact health "$reply"
  say done
  exit 0
fi

said=$("said_$keep")
[ -n "$said" ] || said=$(tail -n 6 "$log" 2>/dev/null)
before=$(readlink "$root/previous")
if [ -e "$root/.unproved" ] && [ -n "$before" ] && [ "$before" != "$(readlink "$root/current")" ]; then
  ln -sfn "$before" "$root/current"
  rm -f "$root/.unproved"
  "restart_$keep" >/dev/null 2>&1
  answers "$tries_before"
  fail rolledBack "$said"
fi
fail start "$said"
