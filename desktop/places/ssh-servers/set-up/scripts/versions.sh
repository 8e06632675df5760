# Which versions lie in the install's folder.

# The version that a link leads to. Fails for whatever doesn't lead right into `app`.
version_at() {
  [ -L "$1" ] && [ -d "$1" ] || return 1
  apps=$(cd "$root/app" && pwd -P) && there=$(cd "$1" && pwd -P) || return 1
  name=${there#"$apps"/}
  case $name in '' | */*) return 1 ;; esac
  printf '%s\n' "$name"
}

# Three numbers, and nothing else.
is_release() {
  case $1 in
    *[!0123456789.]* | .* | *. | *..* | *.*.*.*) return 1 ;;
    *.*.*) ;;
    *) return 1 ;;
  esac
}

# The folders of versions that nobody needs: neither the one that runs, nor the one before, nor this one. None at all where
# it isn't sure which those are.
old_versions() {
  running=$(version_at "$root/current") || return 0
  before=
  if [ -e "$root/previous" ]; then before=$(version_at "$root/previous") || return 0; fi
  for path in "$root"/app/*; do
    [ -d "$path" ] && [ ! -L "$path" ] || continue
    name=${path##*/}
    name=${name%.partial}
    is_release "$name" || continue
    case $name in "$running" | "$before" | "$1") continue ;; esac
    printf '%s\n' "$path"
  done
}
