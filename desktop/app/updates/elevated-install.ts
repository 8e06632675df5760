import { spawn } from 'node:child_process'
import { accessSync, constants, lstatSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { type UpdateWords, updateWords } from './updater-state.ts'

const LONGEST_MS = 900_000
const LAST_WORDS_MS = 1_000
const SAID_MAX = 4_000
const REASON_MAX = 200

/**
 * All that ever runs as root, with a file and its SHA-512. It installs a copy of its own: the one in the person's cache could
 * be another by then. Package tools read it as users of theirs. What they say goes to a file: once the app has ended, each word
 * on its line would end them, with the package half installed.
 */
const ROOT_SCRIPT = `set -eu
umask 077
export DEBIAN_FRONTEND=noninteractive
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
trap 'exit 143' HUP INT TERM
cp -- "$1" "$folder/update.deb"
sum=$(sha512sum <"$folder/update.deb")
if [ "\${sum%% *}" != "$2" ]; then
  echo 'the downloaded package does not match its checksum' >&2
  exit 65
fi
chmod 0755 "$folder"
chmod 0644 "$folder/update.deb"
umask 022
apt-get install -y -o Dpkg::Options::=--force-confold "$folder/update.deb" 2>"$folder/said" || {
  code=$?
  tail -n 20 "$folder/said" >&2
  exit "$code"
}
`

type ElevatedResult =
  | { readonly ok: true }
  | {
      readonly ok: false
      readonly reason: 'unverifiable' | 'unavailable' | 'declined' | 'refused' | 'checksum' | 'failed'
      readonly words: UpdateWords
    }

/** What an end says by its code, where that isn't the package tool's own. */
const ENDS: Readonly<Record<string, ElevatedResult>> = {
  0: { ok: true },
  65: not('checksum', 'native.update.checksumMismatch'),
  126: not('declined', 'native.update.promptClosed'),
  // Not "there is no such program": nobody could ask, or the password was wrong.
  127: not('refused', 'native.update.noAdmin'),
}

function not(
  reason: Extract<ElevatedResult, { ok: false }>['reason'],
  key: string,
  params?: Readonly<Record<string, string>>,
): ElevatedResult {
  return { ok: false, reason, words: updateWords(key, params) }
}

/** Whether the system can ask for the person's password here. They may want a terminal instead. */
export function canInstallElevated({
  pkexec,
  env = process.env,
}: {
  pkexec: string
  env?: NodeJS.ProcessEnv
}): boolean {
  if (env.KIV_UPDATE_INSTALL === 'terminal' || !(env.DISPLAY || env.WAYLAND_DISPLAY)) return false
  try {
    accessSync(pkexec, constants.X_OK)
    return true
  } catch {
    return false
  }
}

/** Installs a Debian package behind one question for the person's password. Never fails. */
export async function installPackageElevated({
  path,
  sha512,
  pkexec,
  clock = realClock,
}: {
  path: string
  sha512: string
  pkexec: string
  clock?: Clock
}): Promise<ElevatedResult> {
  const isThere = isAbsolute(path) && path.endsWith('.deb') && lstatSync(path, { throwIfNoEntry: false })?.isFile()
  if (!isThere) return not('unverifiable', 'native.update.packageMissing')

  const child = spawn(pkexec, ['/bin/sh', '-c', ROOT_SCRIPT, 'sh', path, sha512], {
    stdio: ['ignore', 'ignore', 'pipe'],
  })
  let isTooLate = false
  const keepWaiting = clock.after(LONGEST_MS, () => {
    // Once the password was given it is root's, and goes on to its own end.
    isTooLate = endIfOwn(child.pid)
  })
  let said = ''
  child.stderr.setEncoding('utf8').on('data', (text) => {
    said = (said + text).slice(-SAID_MAX)
  })
  const ended = Promise.withResolvers<number | null>()
  child.once('exit', ended.resolve)
  child.once('error', ended.reject)
  const allSaid = new Promise((done) => child.once('close', done))
  try {
    const code = await ended.promise
    const known = ENDS[String(code)]
    if (known) return known
    if (isTooLate) {
      const reason = updateWords('native.update.installTimedOut').message
      return not('failed', 'native.update.installFailed', { reason, timedOut: 'true' })
    }
    // Whatever else was started on the way may keep the line open for good.
    await Promise.race([allSaid, wait(clock, LAST_WORDS_MS)])
    const lines = said.split('\n').map((line) => line.trim())
    const reason = lines.findLast(Boolean)?.slice(0, REASON_MAX) ?? `it ended with ${code}`
    return not('failed', 'native.update.installFailed', { reason })
  } catch {
    return not('unavailable', 'native.update.noPkexec')
  } finally {
    keepWaiting()
    child.stderr.destroy()
  }
}

function endIfOwn(pid: number | undefined): boolean {
  try {
    return pid !== undefined && process.kill(pid, 'SIGTERM')
  } catch {
    return false
  }
}
