# One set-up or removal at a time works in a folder.
lock=$root/.lock

# When a process began, which tells it from a later one with its number. It must read the same in every session.
start_of() {
  if [ -e /proc/self/stat ]; then
    # The program's name, in parentheses, may hold anything.
    sed -n '$s/^.*) \([^ ]* \)\{19\}\([^ ]*\).*$/proc \2/p' "/proc/$1/stat" 2>/dev/null
  else
    LC_ALL=C TZ=UTC0 ps -o lstart= -p "$1" 2>/dev/null
  fi
}

is_left_behind() {
  holder=$(cat "$lock/pid" 2>/dev/null)
  case $holder in
    '' | *[!0123456789]*) ;;
    *)
      kill -0 "$holder" 2>/dev/null || return 0
      began=$(cat "$lock/start" 2>/dev/null)
      now=$(start_of "$holder")
      if [ -n "$began" ] && [ -n "$now" ]; then
        [ "$began" != "$now" ]
        return
      fi
      ;;
  esac
  [ -n "$(find "$lock" -prune -mmin +30 2>/dev/null)" ]
}

release_lock() {
  if [ "$(head -n 1 "$lock/pid" 2>/dev/null)" = $$ ]; then rm -rf "$lock"; fi
}

take_lock() {
  tries=$lock_tries
  until mkdir "$lock" 2>/dev/null; do
    if is_left_behind && mv "$lock" "$lock.stale.$$" 2>/dev/null; then
      rm -rf "$lock.stale.$$"
      continue
    fi
    tries=$((tries - 1))
    [ "$tries" -gt 0 ] || fail busy 'Another setup is running there'
    sleep 2
  done
  trap release_lock EXIT
  start_of $$ >"$lock/start"
  date +%s >"$lock/time"
  # Last: a lock without it is still being made.
  echo $$ >"$lock/pid"
}
