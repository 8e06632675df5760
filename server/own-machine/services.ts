import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

const AGAIN_MS = 300
const LAST_LINES = 6

/** Each is called by its own name, and leaves the work to the one who keeps the services. */
const program = (origin: string) => `#!/bin/sh\nexec curl -fs --noproxy '*' --data-binary "\${0##*/} $*" ${origin}\n`

/**
 * What systemd does for a user, on a machine of this world: it keeps services running. Nothing is registered with the system
 * of whoever develops.
 */
export async function openServices({ home, bin }: { home: string; bin: string }) {
  const units = join(home, '.config/systemd/user')
  const services = new Map<string, ReturnType<typeof keepRunning>>()
  let lingers = false

  async function stop(name: string) {
    await services.get(name)?.stop()
    services.delete(name)
  }

  const commands: Readonly<Record<string, (unit: string) => unknown>> = {
    'systemctl show-environment': () => '',
    'systemctl daemon-reload': () => '',
    'systemctl enable': () => '',
    async 'systemctl restart'(unit) {
      await stop(unit)
      services.set(unit, keepRunning(readFileSync(join(units, unit), 'utf8')))
    },
    'systemctl disable': stop,
    'systemctl status': (unit) => (services.has(unit) ? 'active' : 'inactive'),
    'loginctl enable-linger': () => {
      lingers = true
    },
    'loginctl show-user': () => `Linger=${lingers ? 'yes' : 'no'}`,
    'journalctl ': (unit) => services.get(unit)?.said() ?? '-- No entries --',
  }

  const server = createServer(async (request, response) => {
    const [name, ...words] = (await text(request)).split(' ')
    const unit = words.find((word) => word.endsWith('.service'))?.replace('--unit=', '') ?? ''
    const verb = words.find((word) => !word.startsWith('-')) ?? ''
    try {
      response.end(`${(await commands[`${name} ${verb}`]?.(unit)) ?? ''}\n`)
    } catch (error) {
      response.writeHead(500).end(String(error))
    }
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  mkdirSync(bin, { recursive: true })
  const { port } = server.address() as AddressInfo
  for (const name of ['systemctl', 'loginctl', 'journalctl'])
    writeFileSync(join(bin, name), program(`http://127.0.0.1:${port}`), { mode: 0o700 })
  // As when the machine starts.
  for (const unit of existsSync(units) ? readdirSync(units) : [])
    if (unit.endsWith('.service')) await commands['systemctl restart']?.(unit)

  return {
    /** The processes that run now. */
    pids: () => [...services.values()].map(({ pid }) => pid()),
    async close() {
      server.close()
      await Promise.all([...services.keys()].map(stop))
    },
  }
}

function keepRunning(unit: string) {
  const [command = '', ...args] = valuesOf(unit, 'ExecStart').map((word) => word.replaceAll('$$', '$'))
  const env = Object.fromEntries(
    valuesOf(unit, 'Environment').map((pair) => [pair.slice(0, pair.indexOf('=')), pair.slice(pair.indexOf('=') + 1)]),
  )
  const lines: string[] = []
  let child: ChildProcess
  let next: NodeJS.Timeout
  let isWanted = true

  function start() {
    child = spawn(command, args, { env, cwd: env.HOME, stdio: ['ignore', 'pipe', 'pipe'] })
    const hear = (said: Buffer) => {
      lines.push(...String(said).trimEnd().split('\n'))
      lines.splice(0, lines.length - LAST_LINES)
    }
    child.stdout?.on('data', hear)
    child.stderr?.on('data', hear)
    child.on('error', (error) => hear(Buffer.from(error.message)))
    child.once('close', () => {
      if (isWanted) next = setTimeout(start, AGAIN_MS)
    })
  }
  start()

  return {
    pid: () => child.pid,
    said: () => lines.join('\n'),
    async stop() {
      isWanted = false
      clearTimeout(next)
      if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return
      const ended = once(child, 'exit')
      child.kill()
      await ended
    },
  }
}

/** The quoted words of all lines with this name. */
const valuesOf = (unit: string, name: string) =>
  unit
    .split('\n')
    .filter((line) => line.startsWith(`${name}=`))
    .flatMap((line) => [...line.matchAll(/"((?:\\.|[^"\\])*)"/g)])
    .map(([, word = '']) => word.replace(/\\(.)/g, '$1').replaceAll('%%', '%'))
