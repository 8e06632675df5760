import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * A system that installs packages of `packDeb`, and no others. `installed` in its folder is the app, `apt-get.log` tells what
 * was asked of it. Where `answer` has a number, that is how the question for the password ends: 126 dismissed, 127 refused. `asked` has all.
 */
export function openMadeUpDebian(folder: string, app: string) {
  const bin = join(folder, 'bin')
  rmSync(folder, { recursive: true, force: true })
  mkdirSync(bin, { recursive: true })
  const program = (name: string, script: string) =>
    writeFileSync(join(bin, name), `#!/bin/sh\nsystem='${folder}'\n${script}\n`, { mode: 0o755 })
  program('sudo', 'exec "$@"')
  program(
    'pkexec',
    `answer=$(cat "$system/answer" 2>/dev/null)
echo "$answer" >>"$system/asked"
[ -z "$answer" ] || exit "$answer"
PATH="$system/bin:$PATH" exec "$@"`,
  )
  program(
    'apt-get',
    `for package; do :; done
{ echo "$@"; stat -c '%a %n' "$package" "$(dirname "$package")"; } >>"$system/apt-get.log"
ln -sfnT "$(head -n 1 "$package")" "$system/installed"`,
  )
  symlinkSync(app, join(folder, 'installed'))
  return {
    pkexec: join(bin, 'pkexec'),
    installed: join(folder, 'installed'),
    /** For a program that runs on it. */
    env: { PATH: `${bin}:${process.env.PATH}` },
  }
}
