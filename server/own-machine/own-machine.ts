import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { NODE_PIN } from '../../desktop/places/ssh-servers/set-up/scripts.ts'
import { openSshMachine } from '../ssh-machine.ts'
import { openRegistry } from './registry.ts'
import { openServices } from './services.ts'

/** Where the server may be set up. Its own Node.js can't be fetched in this world. */
const FOLDERS = ['.marlzelk-server', 'apps/second']

/** A machine of the person's own with an empty home, which SSH leads to and nothing runs on yet. */
export async function openOwnMachine(needs: { home: string; host: string; folder: string; port: number }) {
  const home = join(needs.folder, 'home')
  const bin = join(needs.folder, 'bin')
  mkdirSync(home, { recursive: true, mode: 0o700 })
  const [registry, services] = await Promise.all([openRegistry(), openServices({ home, bin })])
  writeFileSync(join(home, '.npmrc'), `registry=${registry.origin}\n`)
  const npm = realpathSync(execFileSync('/bin/sh', ['-c', 'command -v npm'], { encoding: 'utf8' }).trim())

  function bringNode() {
    for (const folder of FOLDERS) {
      const there = join(home, folder, 'node', NODE_PIN.version, 'bin')
      if (existsSync(there)) continue
      mkdirSync(there, { recursive: true, mode: 0o700 })
      symlinkSync(process.execPath, join(there, 'node'))
      symlinkSync(npm, join(there, 'npm'))
    }
  }

  const machine = await openSshMachine({
    ...needs,
    session: { home, env: { PATH: `${bin}:${process.env.PATH}` }, begins: bringNode },
  })
  return {
    port: machine.port,
    host: needs.host,
    line: { start: machine.start, stop: machine.stop },
    /** The shell in which the person's sessions begin. */
    useShell: machine.useShell,
    home,
    registry,
    pids: services.pids,
    async close() {
      await Promise.all([machine.stop(), registry.close(), services.close()])
    },
  }
}
