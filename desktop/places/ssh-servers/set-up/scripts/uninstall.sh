# Stops the server and removes what its install made. Before it: `unit`, `agent`, `with_data`, `lock_tries`.

# It runs to its end, also when nobody listens any more.
trap '' HUP PIPE

if [ -d "$root" ]; then take_lock; fi

if [ "$(uname -s)" = Darwin ]; then
  user=$(id -u)
  launchctl bootout "gui/$user/$agent" 2>/dev/null || launchctl bootout "user/$user/$agent" 2>/dev/null
  rm -f "$HOME/Library/LaunchAgents/$agent.plist"
else
  find_user_services
  systemctl --user disable --now "$unit" >/dev/null 2>&1
  rm -f "$HOME/.config/systemd/user/$unit"
  systemctl --user daemon-reload >/dev/null 2>&1
fi

if [ -d "$root" ]; then
  if has_install; then
    if [ "$with_data" = yes ]; then made="$made $made_data"; fi
    for name in $made install-id.tmp .unproved .exec-check; do rm -rf "${root:?}/$name"; done
  fi
  if [ "$with_data" = yes ]; then
    rm -f "$root/install-id"
    release_lock
    rmdir "$root" 2>/dev/null
  fi
fi
say done
