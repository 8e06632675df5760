import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect } from 'node:net'
import { join } from 'node:path'
import type { AuthContext, Connection, ParsedKey, Session } from 'ssh2'

interface SshMachineNeeds {
  /** The person's home. Its configuration names the machine from then on. */
  readonly home: string
  /** As the person calls it. */
  readonly host: string
  /** Where its keys lie. */
  readonly folder: string
  /** 0 for any that is free. */
  readonly port: number
  /** What scripts find there. */
  readonly session?: {
    readonly home: string
    readonly env: Readonly<Record<string, string>>
    readonly begins: () => void
  }
}

/** A machine that lets nobody in but the person, over SSH. It runs what they send, and leads them to its own ports. */
export async function openSshMachine({ home, host, folder, port, session }: SshMachineNeeds) {
  const { Server, utils } = (await import('ssh2')).default
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const keyAt = (name: string) => {
    const path = join(folder, name)
    if (!existsSync(path)) writeFileSync(path, utils.generateKeyPairSync('ed25519').private, { mode: 0o600 })
    return { path, text: readFileSync(path, 'utf8') }
  }
  const [machine, person] = [keyAt('machine-key'), keyAt('person-key')]
  const known = utils.parseKey(person.text) as ParsedKey

  function admit(asking: AuthContext) {
    const isKnown = asking.method === 'publickey' && known.getPublicSSH().equals(asking.key.data)
    const isProved = isKnown && (!asking.signature || known.verify(asking.blob as Buffer, asking.signature) === true)
    if (isProved) asking.accept()
    else asking.reject(['publickey'])
  }

  let shell = '/bin/sh'
  const open = new Set<Connection>()
  const server = new Server({ hostKeys: [machine.text] }, (connection) => {
    open.add(connection)
    connection.on('close', () => open.delete(connection))
    // Whoever goes away has nothing to say any more.
    connection.on('error', () => {})
    connection.on('authentication', admit)
    connection.on('session', (accept) => {
      session?.begins()
      runIn({ home: folder, env: {}, ...session, shell }, accept())
    })
    connection.on('tcpip', (accept, refuse, { destPort }) => {
      const there = connect(destPort, '127.0.0.1')
      there.once('error', refuse)
      there.once('connect', () => {
        const channel = accept()
        const end = () => {
          there.destroy()
          channel.destroy()
        }
        for (const side of [there, channel]) side.on('error', end).on('close', end)
        there.pipe(channel).pipe(there)
      })
    })
  })
  let at = port
  async function start() {
    await new Promise<void>((done, fail) => {
      server.once('error', fail)
      server.listen(at, '127.0.0.1', done)
    })
    at = (server.address() as AddressInfo).port
  }
  await start()
  addToConfiguration(home, host, [
    'HostName 127.0.0.1',
    `Port ${at}`,
    // ssh looks for its own files in the home that the system's list of users names, wherever this world lies.
    `IdentityFile "${person.path}"`,
    'IdentitiesOnly yes',
    `UserKnownHostsFile "${join(folder, 'known-machines')}"`,
  ])

  return {
    port: at,
    start,
    useShell(path: string) {
      shell = path
    },
    /** As if its line were cut: whoever is there is gone. */
    async stop() {
      const closed = new Promise((done) => server.close(done))
      for (const connection of open) connection.end()
      await closed
    },
  }
}

function runIn(
  { home, env, shell }: { home: string; env: Readonly<Record<string, string>>; shell: string },
  session: Session,
) {
  session.on('exec', (accept, _, { command }) => {
    const channel = accept()
    // By the second, some shells know that they begin a session, and read the person's settings.
    const about = { HOME: home, SSH_CLIENT: '127.0.0.1', PATH: process.env.PATH, ...env }
    const ran = spawn(shell, ['-c', command], { cwd: home, env: about })
    ran.stdin.on('error', () => {})
    channel.pipe(ran.stdin)
    ran.stdout.pipe(channel, { end: false })
    ran.stderr.pipe(channel.stderr, { end: false })
    // Whatever still runs there learns only so that nobody listens any more.
    channel.on('close', () => {
      ran.stdout.destroy()
      ran.stderr.destroy()
    })
    ran.on('close', (code) => {
      channel.exit(code ?? 1)
      channel.end()
    })
  })
}

/** Writes what leads to a machine, in the place of what led there before. */
function addToConfiguration(home: string, host: string, lines: readonly string[]) {
  const folder = join(home, '.ssh')
  const path = join(folder, 'config')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const others = existsSync(path) ? readFileSync(path, 'utf8').split(/^(?=Host )/m) : []
  const kept = others.filter((one) => one && !one.startsWith(`Host ${host}\n`))
  writeFileSync(path, [...kept, [`Host ${host}`, ...lines].join('\n  '), ''].join('\n'), { mode: 0o600 })
}
