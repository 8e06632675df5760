import { spawn } from 'node:child_process'
import { randomBytes, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable } from 'node:stream'

/**
 * The desktops of two virtual machines, each with a terminal that repeats what is written there. Answers the addresses at
 * which they are watched, with their passwords.
 */
export async function virtualDesktops(end: (run: () => unknown) => void): Promise<string[]> {
  return Promise.all(['left', 'right'].map(start))

  async function start(name: string): Promise<string> {
    const screen = run('Xvfb', ['-displayfd', '3', '-screen', '0', '488x356x24', '-nolisten', 'tcp'])
    const [number] = await once(screen.stdio[3] as Readable, 'data')
    const display = `:${String(number).trim()}`
    run('xterm', ['-display', display, '-geometry', '79x27+0+0', '-T', name, '-e', 'cat'])
    const [port, page] = [await freePort(), await freePort()]
    // Of such a password, no more letters count. Its file is gone once it was read.
    const password = randomBytes(4).toString('hex')
    const file = join(tmpdir(), `desktop-${randomUUID()}`)
    writeFileSync(file, password, { mode: 0o600, flag: 'wx' })
    run('x11vnc', [
      ...['-display', display, '-rfbport', `${port}`, '-localhost', '-forever', '-shared', '-quiet'],
      ...['-passwdfile', `rm:${file}`],
    ])
    run('websockify', ['--web', '/usr/share/novnc', `127.0.0.1:${page}`, `127.0.0.1:${port}`])
    return `http://127.0.0.1:${page}/vnc.html#autoconnect=true&resize=scale&password=${password}`
  }

  function run(program: string, args: readonly string[]) {
    const child = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'ignore', program === 'Xvfb' ? 'pipe' : 'ignore'],
    })
    child.on('error', () => console.log(`There is no such desktop: ${program} is not installed.`))
    end(() => child.kill())
    return child
  }
}

async function freePort(): Promise<number> {
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  server.close()
  await once(server, 'close')
  return typeof address === 'object' && address ? address.port : 0
}
