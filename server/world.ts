import { once } from 'node:events'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { jsonFile } from '../desktop/ground/json-file.ts'
import { createSocksGate } from '../desktop/lending/device-link/socks-gate.ts'
import { openAuthority } from './certificates.ts'
import { type Clock, realClock, wait } from './clock.ts'
import type { Told } from './collector.ts'
import { type AskedEntry, CONTROL_FILE, type ControlState, createControl, RECORD_FILE } from './control.ts'
import type { Machines } from './hosted/clouds.ts'
import { type HostedNeeds, openHosted } from './hosted/hosted.ts'
import type { Handler } from './http.ts'
import { listen } from './listen.ts'
import type { Machine, RunningPlace } from './machine.ts'
import { fetchFrom } from './network.ts'
import { createOwner } from './place/owner.ts'
import { openPlace, type PlaceKind, type RunEntry } from './place/place.ts'
import { answerPrivately } from './place/private-answers.ts'
import { newCode, type Sessions } from './place/sessions.ts'
import { type Random, realRandom } from './random.ts'
import { acceptSocket } from './sockets.ts'
import { installTailscale } from './tailscale/tailscale.ts'

interface WorldNeeds {
  /** A home folder for everything in this world, the app's own too: nothing reaches the person's. */
  readonly home: string
  readonly clock?: Clock
  readonly random?: Random
  /** False for a world in one process, which is asked through its own `fetch` alone. */
  readonly sockets?: boolean
}

interface ServerNeeds {
  /** What people call it. */
  readonly name: string
  /** Of its data. Without one, that has its name. */
  readonly folder?: string
  /** The release that it starts with. */
  readonly version?: string
}

interface CloudNeeds extends ServerNeeds, Pick<Machine, 'of'> {
  readonly kind?: Machine['kind']
  /** How long its machine takes to wake. */
  readonly wakesMs?: number
}

interface PlaceNeeds extends Omit<CloudNeeds, 'kind' | 'of'> {
  /** Only programs on its own machine reach it, which need no certificate. */
  readonly isHidden?: boolean
  readonly owner?: ReturnType<typeof createOwner>
  /** It answers by this name as well. */
  readonly alsoNamed?: string
}

/** Where a server was first reached: it stays there, whenever the world is opened again. */
interface Address {
  readonly ip: string
  readonly port: number
}

/**
 * The other side of the app on one machine: places, Clouds and the hosted service, each at an address of its own, since
 * cookies know no ports. For tests, and to try things by hand.
 */
export async function openWorld({ home, clock = realClock, random = realRandom, sockets = true }: WorldNeeds) {
  const folder = join(home, 'world')
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const runsFile = join(folder, 'runs.log')
  const addresses = jsonFile(join(folder, 'addresses.json'))
  const known = (existsSync(join(folder, 'addresses.json')) ? addresses.read() : {}) as Record<string, Address>
  const tailscale = installTailscale(join(folder, 'tailscale'))
  const authority = sockets ? await openAuthority(folder) : undefined
  const handlers = new Map<string, Handler>()
  const servers: { stop(): Promise<void> }[] = []
  /** In the order in which they were asked for, since somebody's first is their My Cloud. */
  const machines: (Machine | undefined)[] = []
  let hostedOrigin: string | undefined
  let controlPlaneOrigin: string | undefined
  let collectorOrigin: string | undefined
  let wayToStorage: string | undefined
  let isClosed = false

  const world = {
    home,
    clock,
    random,
    /** This computer's, which is off at first. */
    tailscale,
    /** Asks a server of this world, past all sockets. */
    fetch: fetchFrom((origin) => handlers.get(origin)),

    /** Starts a server of the person's own, on a machine that never sleeps. */
    server: (about: ServerNeeds): Promise<RunningPlace> => place('server', about),

    /** Starts one that only its own machine can reach, and SSH leads to that: as "garage" for a server named Garage. */
    async behindSsh(about: ServerNeeds) {
      const host = about.name.toLowerCase()
      const server = await place('server', { ...about, isHidden: true })
      const at = `${about.folder ?? about.name} over SSH`
      const needs = { home, host, folder: join(server.dataDir, 'ssh'), port: known[at]?.port ?? 0 }
      const { openSshMachine } = await import('./ssh-machine.ts')
      const { port, start, stop } = await openSshMachine(needs)
      known[at] = { ip: '127.0.0.1', port }
      addresses.write(known)
      servers.push({ stop })
      return {
        ...server,
        line: { start, stop },
        /** The saved place that leads there through a port of this computer. */
        savedAt: (localPort: number) => ({
          ...{ id: host, kind: 'remote', name: about.name, origin: `http://127.0.0.1:${localPort}` },
          ssh: { target: host, localPort, remotePort: Number(new URL(server.origin).port), folder: '.marlzelk-server' },
        }),
      }
    },

    /** Starts another computer of the person's, which lets this one in. It needs the control plane, at whose host it is. */
    async otherComputer(about: ServerNeeds) {
      const host = URL.parse(controlPlaneOrigin ?? '')?.hostname
      if (!host || !authority) throw new Error('another computer needs a control plane, and sockets')
      const owner = createOwner({ byHand: false })
      const [token, companionToken] = [random.secret(), random.secret()]
      owner.learn({ type: 'marlzelk:desktop-mutation-token', token, companionToken })
      const server = await place('computer', { ...about, isHidden: true, owner })
      const { openOtherComputer } = await import('./other-computer.ts')
      const { start, stop, ...companion } = openOtherComputer({
        ...{ name: about.name, dataDir: server.dataDir, host, certificate: await authority.certify(host) },
        server: { port: Number(new URL(server.origin).port), token: () => companionToken },
      })
      const at = `${about.folder ?? about.name} from elsewhere`
      known[at] = { ip: host, port: await start(known[at]?.port ?? 0) }
      const { port } = known[at]
      addresses.write(known)
      const ends = async () => {
        stop()
        await server.stop()
      }
      servers.push({ stop: ends })
      return {
        ...server,
        ...companion,
        address: `https://${host}:${port}`,
        async start() {
          await server.start()
          await start(port)
        },
        stop: ends,
      }
    },

    /** Starts a machine with nothing on it, for the app to set a server up there. */
    async ownMachine({ name }: ServerNeeds) {
      const { openOwnMachine } = await import('./own-machine/own-machine.ts')
      const needs = { home, host: name.toLowerCase(), folder: join(folder, name), port: known[name]?.port ?? 0 }
      const machine = await openOwnMachine(needs)
      known[name] = { ip: '127.0.0.1', port: machine.port }
      addresses.write(known)
      servers.push({ stop: machine.close })
      return machine
    },

    /** Starts a Cloud, of the person's own or of a team. */
    async cloud({ kind = 'cloud', of, ...about }: CloudNeeds): Promise<Machine> {
      const at = machines.push(undefined) - 1
      const machine = { ...(await place(kind, about)), kind, of }
      machines[at] = machine
      return machine
    },

    /** Starts the hosted service, which knows every Cloud of this world, those too that come later. */
    async hosted(about: ServerNeeds = { name: 'hosted' }) {
      const clouds: Machines = {
        all: () => machines.filter((machine) => machine !== undefined),
        add: ({ id: folder, name, kind, of }) => world.cloud({ folder, name, kind, of }),
      }
      let running: Awaited<ReturnType<typeof openHosted>>
      const server = await serve(about, async (needs) => {
        running = await openHosted({ ...needs, random, machines: clouds })
        return running
      })
      hostedOrigin = server.origin
      return {
        ...server,
        accounts: () => running.accounts,
        clouds: () => running.clouds,
        checkouts: () => running.checkouts,
      }
    },

    /** Starts what hears the app's words to its makers. Answers all that it was told. */
    async collector(hear: (told: Told) => void = () => {}) {
      const told: Told[] = []
      const { openCollector } = await import('./collector.ts')
      const server = await serve({ name: 'collector' }, async (needs) =>
        openCollector({
          ...needs,
          hear(one) {
            told.push(one)
            hear(one)
          },
        }),
      )
      collectorOrigin = server.origin
      return { ...server, told }
    },

    /** Starts the control plane, by which phones reach this computer from anywhere. */
    async controlPlane(about: ServerNeeds = { name: 'control-plane' }) {
      const { openControlPlane } = await import('./control-plane/control-plane.ts')
      let running: Awaited<ReturnType<typeof openControlPlane>>
      const server = await serve(about, async (needs) => {
        running = await openControlPlane({ ...needs, random, authority })
        return running
      })
      controlPlaneOrigin = server.origin
      return { ...server, people: () => running.people, installations: () => running.installations }
    },

    /** Starts the place where releases of the app are published. */
    async releases() {
      const { openReleases } = await import('./releases/releases.ts')
      let running: ReturnType<typeof openReleases>
      const server = await serve({ name: 'releases' }, async (needs) => {
        running = openReleases(needs)
        return running
      })
      return {
        ...server,
        source: () => ({ feed: `${server.origin}/feed.json`, key: running.key }),
        publish: (release: Parameters<typeof running.publish>[0]) => running.publish(release),
      }
    },

    /** Starts the portal of an organization, with which this computer's person can sign it in. */
    async organization(about: ServerNeeds) {
      const [{ openOrganization }, { STORAGE_HOST }] = await Promise.all([
        import('./organization/organization.ts'),
        import('./organization/backups.ts'),
      ])
      let running: Awaited<ReturnType<typeof openOrganization>>
      const server = await serve({ ...about, alsoNamed: STORAGE_HOST }, async (needs) => {
        running = await openOrganization({ ...needs, ...about, random })
        return running
      })
      if (sockets) {
        const { openNamedWay } = await import('./named-way.ts')
        const at = known[about.folder ?? about.name] as Address
        const { address, close } = await openNamedWay(STORAGE_HOST, () => at)
        wayToStorage = address
        servers.push({ stop: close })
      }
      return { ...server, devices: () => running.devices, backups: () => running.backups }
    },

    /** What every place ran by itself, as each wrote it down. */
    runs: () => entries<RunEntry>(runsFile),

    /** The environment of an app that lives in this world. */
    async environment(): Promise<Record<string, string>> {
      await authority?.trustIn(home)
      return {
        HOME: home,
        XDG_CONFIG_HOME: join(home, '.config'),
        XDG_DATA_HOME: join(home, '.local/share'),
        XDG_CACHE_HOME: join(home, '.cache'),
        // A display may let in only those who know the person's own key.
        XAUTHORITY: process.env.XAUTHORITY ?? join(homedir(), '.Xauthority'),
        KIV_DATA_DIR: join(home, '.marlzelk'),
        KIV_WORLD_RUNS: runsFile,
        KIV_TAILSCALE_PATH: tailscale.tool,
        ...(authority && { NODE_EXTRA_CA_CERTS: authority.file }),
        ...(hostedOrigin && {
          KIV_CLOUD_ORIGIN: hostedOrigin,
          KIV_COMPOSIO_BROKER_URL: `${hostedOrigin}/api/cloud/connected-apps`,
        }),
        ...(wayToStorage && { HTTPS_PROXY: wayToStorage, NO_PROXY: 'localhost,127.0.0.0/8' }),
        ...(collectorOrigin && { KIV_COLLECTOR_URL: collectorOrigin, KIV_COLLECTOR_KEY: 'key-of-this-world' }),
        ...(controlPlaneOrigin && {
          KIV_CONTROL_PLANE_URL: controlPlaneOrigin,
          KIV_CLOUDFLARED_PATH: join(import.meta.dirname, 'control-plane/connector.js'),
        }),
      }
    },

    async close() {
      isClosed = true
      await Promise.all(servers.map(({ stop }) => stop()))
    },
  }
  return world

  async function place(kind: PlaceKind, { wakesMs, ...about }: PlaceNeeds) {
    let running: Awaited<ReturnType<typeof openPlace>>
    const server = await serve(about, async (needs) => {
      running = await openPlace({ ...needs, ...about, kind, random, wakesMs, runsFile, fetch: world.fetch })
      return running
    })
    return {
      ...server,
      name: about.name,
      identity: () => running.identity(),
      power: () => running.power,
      halt() {
        running.stop.begin({})
        running.power.halt()
      },
      async goOn() {
        running.stop.end()
        await running.power.goOn()
        // Until then it ran nothing, and a computer may have done what fell due.
        running.automations.skip()
      },
      answerPrivately: (what: unknown) => answerPrivately(running, what),
      /** Opens a SOCKS5 port. Whoever uses that goes online by way of the computer that is lent to this place. */
      async openSocks() {
        const { server, close } = createSocksGate({ open: (site) => running.lentLinks.openSite(site) })
        await once(server.listen(0, '127.0.0.1'), 'listening')
        servers.push({ stop: async () => close() })
        return (server.address() as AddressInfo).port
      },
      admit: (code = newCode(random), as: Parameters<Sessions['allow']>[1] = {}) => running.sessions.allow(code, as),
      endSessions() {
        for (const { id } of running.sessions.all()) running.sessions.end(id)
      },
    }
  }

  async function serve(
    { name, folder: place = name, isHidden = false, alsoNamed }: Omit<PlaceNeeds, 'wakesMs'>,
    open: (needs: Omit<HostedNeeds, 'random' | 'machines'> & { restart(silentMs?: number): void }) => Promise<{
      readonly handle: Handler
      readonly takeSocket?: Parameters<typeof acceptSocket>[0]['more']
      begin(): unknown
      close(): unknown
    }>,
  ) {
    const dataDir = join(folder, place)
    mkdirSync(dataDir, { recursive: true, mode: 0o700 })
    const wish = (state: ControlState) =>
      writeFileSync(join(dataDir, CONTROL_FILE), JSON.stringify({ record: true, ...state }))
    wish({})
    known[place] ??= { ip: isHidden ? '127.0.0.1' : `127.0.2.${Object.keys(known).length + 1}`, port: 0 }
    const { ip } = known[place]
    let { port } = known[place]
    const certificate = isHidden ? undefined : await authority?.certify(ip, ...(alsoNamed ? [alsoNamed] : []))
    const origin = () => `${isHidden ? 'http' : 'https'}://${ip}:${port}`
    let stop: (() => Promise<void>) | undefined

    const server = {
      dataDir,
      wish,
      asked: () => entries<AskedEntry>(join(dataDir, RECORD_FILE)),
      async start() {
        if (stop) return
        const control = createControl({ dataDir, now: clock.now })
        async function restart(silentMs = 0) {
          await server.stop()
          await wait(clock, silentMs)
          if (!isClosed) await server.start()
        }
        const { handle, takeSocket, begin, close } = await open({ dataDir, control, clock, origin, restart })
        const listening = sockets
          ? await listen(handle, { host: ip, port, certificate }, acceptSocket({ origin, control, more: takeSocket }))
          : { port: port || 8443, close: async () => {} }
        port = listening.port
        known[place] = { ip, port }
        addresses.write(known)
        const names = [origin(), ...(alsoNamed ? [`https://${alsoNamed}`] : [])]
        for (const name of names) handlers.set(name, handle)
        stop = async () => {
          for (const name of names) handlers.delete(name)
          await listening.close()
          await close()
        }
        await begin()
      },
      async stop() {
        const end = stop
        stop = undefined
        await end?.()
      },
    }
    await server.start()
    servers.push(server)
    return { ...server, origin: origin() }
  }
}
export type World = Awaited<ReturnType<typeof openWorld>>

/** Lines of JSON that a server may be adding to. */
function entries<Entry>(file: string): Entry[] {
  if (!existsSync(file)) return []
  return readFileSync(file, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line))
}
