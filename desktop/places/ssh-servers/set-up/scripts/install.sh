# Brings a version of the server, with its own Node.js, and makes it the one to run. Before it: `version`, `floor`, `port`,
# `platform`, `node_version`, `node_sha`, `is_published`, `lock_tries`.
node=$root/node/$node_version

# Whoever hangs up doesn't stop a download: the next run has it then.
gone=
trap 'gone=yes' HUP
trap '' PIPE

entry_of() { printf '%s' "$root/app/$1/node_modules/marlzelk/dist-server/marlzelk.js"; }

link_to() {
  # As a link: what it leads to is another version.
  ln -sfn "app/$2" "$root/$1"
}

remove_old() {
  old_versions "$version" | while IFS= read -r path; do rm -rf "$path"; done
  rm -rf "$root/npm-cache"
}

# Nothing is brought for a server that can't come. Only npm could say that for sure, and comes with what is brought.
may_come() {
  [ "$is_published" = yes ] || [ -f "$(entry_of "$version")" ] || [ -f "$(entry_of "${floor:-$version}")" ] ||
    grep -q '^[[:space:]]*registry[[:space:]]*=' "${npm_config_userconfig:-$HOME/.npmrc}" 2>/dev/null
}
not_published() { fail package "The server isn't published yet, and .npmrc there names no registry of your own"; }

get_node() {
  may_come || not_published
  say step node
  name=node-v$node_version-$platform
  fresh=$root/node/.download
  rm -rf "$fresh"
  mkdir "$fresh" || fail unpack "Couldn't unpack Node.js"
  (trap '' HUP && get "https://nodejs.org/dist/v$node_version/$name.tar.gz" "$fresh/node.tar.gz") ||
    fail download "Couldn't download Node.js from nodejs.org"
  if have sha256sum; then sum=$(sha256sum "$fresh/node.tar.gz"); else sum=$(shasum -a 256 "$fresh/node.tar.gz"); fi
  [ "${sum%% *}" = "$node_sha" ] || fail checksum "Node.js download didn't match its checksum"
  { tar -xzf "$fresh/node.tar.gz" -C "$fresh" && rm -rf "$node" && mv "$fresh/$name" "$node" && rm -rf "$fresh"; } ||
    fail unpack "Couldn't unpack Node.js"
}

# Until the package is published, its name on the public registry is anybody's: only a registry that this machine's own
# settings name is asked.
find_registry() {
  may_ask=yes
  [ "$is_published" = yes ] && return
  unset npm_config_registry NPM_CONFIG_REGISTRY
  npm_config_registry=$(cd / && npm config get registry --globalconfig="$root/.none")
  usual=$(cd / && npm config get registry --globalconfig="$root/.none" --userconfig="$root/.none-either")
  export npm_config_registry
  address=${npm_config_registry#*://}
  usual=${usual#*://}
  if [ -z "$address" ] || [ "${address%/}" = "${usual%/}" ]; then may_ask=; fi
}
published() {
  if [ -n "$may_ask" ]; then (trap '' HUP && npm view "$1" version 2>/dev/null); fi
}

# Whether a release is the floor or newer.
reaches_floor() (
  IFS=.
  set -f
  # shellcheck disable=SC2086
  set -- $1 ${floor%%-*}
  [ "$1" -eq "$4" ] || { [ "$1" -gt "$4" ]; exit; }
  [ "$2" -eq "$5" ] || { [ "$2" -gt "$5" ]; exit; }
  [ "$3" -ge "$6" ]
)

choose_version() {
  [ -f "$(entry_of "$version")" ] && return
  find_registry
  [ -n "$(published "marlzelk@$version")" ] && return
  newest=$(published marlzelk)
  if is_release "$newest" && { [ -z "$floor" ] || reaches_floor "$newest"; }; then
    version=$newest
  elif [ -n "$floor" ]; then
    [ -f "$(entry_of "$floor")" ] ||
      fail newerMissing "$floor isn't on npm and an older version is never installed over it"
    version=$floor
  fi
}

get_package() {
  say step package
  [ -n "$may_ask" ] || not_published
  # The room is needed before the new version comes.
  remove_old
  fresh=$root/app/$version.partial
  rm -rf "$fresh"
  mkdir "$fresh" &&
    (trap '' HUP && npm install --prefix "$fresh" --no-audit --no-fund --omit=dev --loglevel=error "marlzelk@$version") \
      >"$root/logs/install.log" 2>&1 ||
    fail package "$(tail -n 4 "$root/logs/install.log")"
  { rm -rf "$root/app/$version" && mv "$fresh" "$root/app/$version"; } || fail package "Couldn't finish the install"
}

# The server takes its port and the next one.
free_port() {
  node -e '
    const { createServer } = require("node:net")
    const isFree = (port) => new Promise((done) => {
      const server = createServer().once("error", () => done(false))
      server.listen(port, "127.0.0.1", () => server.close(() => done(true)))
    })
    const first = Number(process.argv[1])
    ;(async () => {
      for (let port = first; port < first + 40; port += 2)
        if ((await isFree(port)) && (await isFree(port + 1))) return console.log(port)
    })()' "$port"
}

# Makes the folder the install's, unless something there would later be removed as its own.
claim_folder() {
  for name in $made $made_data; do
    path=$root/$name
    [ -e "$path" ] || [ -L "$path" ] || continue
    # Who put the runtime there did so for the server.
    if [ "$name" = node ] && [ "$(ls -A "$path")" = "$node_version" ]; then continue; fi
    fail folder "$path was there before. Choose another folder, or move it away"
  done
  : >"$root/install-id" || fail folder "Couldn't write to $root"
}

{ mkdir -p "$root" && [ -w "$root" ]; } 2>/dev/null || fail folder "Couldn't create $root"
take_lock
has_install || claim_folder
mkdir -p "$root/node" "$root/app" "$root/data" "$root/logs" 2>/dev/null || fail folder "Couldn't create $root"
for link in "$root/current" "$root/previous"; do
  if [ -e "$link" ] && [ ! -L "$link" ]; then
    fail folder "$link isn't a link the install made. Move it away, then try again"
  fi
done

if ! LC_ALL=C grep -qx '[0-9a-f]\{32\}' "$root/install-id" 2>/dev/null; then
  id=$(head -c 16 /dev/urandom | od -An -tx1 | LC_ALL=C tr -cd '0-9a-f')
  if [ ${#id} -eq 32 ]; then
    printf '%s\n' "$id" >"$root/install-id.tmp" && mv -f "$root/install-id.tmp" "$root/install-id"
  fi
fi
fact install_id "$(install_id)"

[ -f "$node/bin/node" ] && [ -x "$node/bin/node" ] || get_node
PATH=$node/bin:/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin
npm_config_cache=$root/npm-cache
export PATH npm_config_cache

choose_version
[ -f "$(entry_of "$version")" ] || get_package

# Nobody would see whether the new version answers, or go back. It stays ready for the next run.
if [ -n "$gone" ] || ! say alive; then exit 3; fi

running=$(version_at "$root/current") || running=
if [ "$running" != "$version" ]; then
  # Until the new one has answered, the start may go back to the last that did.
  if [ -n "$running" ] && [ ! -e "$root/.unproved" ]; then link_to previous "$running" && : >"$root/.unproved"; fi
  link_to current "$version"
fi
[ "$(version_at "$root/current")" = "$version" ] ||
  fail folder "Couldn't point $root/current at app/$version"
remove_old

# The server can't have its port back while another user's program holds it.
if [ ! -s "$root/port" ] || is_anothers "$(cat "$root/port")"; then
  free=$(free_port)
  [ -n "$free" ] || fail port "No free port near $port"
  printf '%s\n' "$free" >"$root/port"
fi
fact port "$(cat "$root/port")"
fact node "$node/bin/node"
fact version "$version"
if [ -e "$root/.unproved" ]; then fact unproved yes; fi
say done
