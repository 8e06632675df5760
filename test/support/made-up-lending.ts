import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { CloudPower } from '../../desktop/cloud/clouds/machine.ts'
import { createCloudPowerGate } from '../../desktop/cloud/clouds/power-gate.ts'
import type { Clock } from '../../desktop/ground/clock.ts'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import type { Fetch } from '../../desktop/ground/requests.ts'
import type { RemoteEntry } from '../../desktop/ground/saved-places/environments.ts'
import { englishText } from '../../desktop/ground/words/native-text.ts'
import { createComputerSharing } from '../../desktop/lending/computer-sharing.ts'
import { checkFolder } from '../../desktop/lending/grants/folder-check.ts'
import type { SignIn } from '../../desktop/lending/grants/standing.ts'
import type { LendingSummary } from '../../desktop/lending/grants/summary.ts'
import type { ExecuteSharedOperation } from '../../desktop/lending/job.ts'
import type { Done } from '../../desktop/lending/loop/loops.ts'
import type { LendingNeeds } from '../../desktop/lending/needs.ts'
import { createSecrets } from '../../platform/memory/secrets.ts'
import type { RunningPlace } from '../../server/machine.ts'
import { openWorld } from '../../server/world.ts'
import { createMadeUpClock } from './made-up-clock.ts'
import { ownerAt } from './pass-between.ts'
import { openWorldWindow } from './world-window.ts'

const YEAR_2026 = Date.UTC(2026, 0, 1)

/** Does what a test's bots ask for, without the guards of the real one. */
export const simpleJobs: ExecuteSharedOperation = async ({ folders, terminal }, { path = '', ...asked }) => {
  const file = join(folders.find(({ id }) => id === asked.folder_id)?.path ?? '', path)
  const text = (said: string) => ({ content: [{ type: 'text' as const, text: said }] })
  if (asked.action === 'read_file') return text(JSON.stringify({ content: readFileSync(file, 'utf8') }))
  if (asked.action === 'run_command' && terminal)
    return text(execFileSync('sh', ['-c', asked.command ?? ''], { encoding: 'utf8' }))
  return { ...text('Terminal access is not enabled for this server'), isError: true }
}

/** A clock whose time passes when a test says so; a real one lets it pass by itself. */
type PassingClock = Clock & { pass(ms: number): Promise<unknown> }

/** This computer, lent to real Clouds and servers in one process, and in made-up time unless a test has its own. */
export async function createMadeUpLending(t: TestContext, given: { readonly clock?: PassingClock } = {}) {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'lending-')))
  t.after(() => rmSync(folder, { recursive: true, force: true }))
  const home = join(folder, 'home')
  mkdirSync(join(home, 'notes'), { recursive: true })
  writeFileSync(join(home, 'notes', 'plan.md'), 'Water the plants')
  const clock = given.clock ?? createMadeUpClock()
  if (!given.clock) await clock.pass(YEAR_2026)
  const world = await openWorld({ home: folder, clock, sockets: false })
  t.after(world.close)
  const window = openWorldWindow(world)
  const keyring = createSecrets({ folder: () => folder })
  const servers = {
    cloud: await world.cloud({ name: 'My Cloud' }),
    studio: await world.cloud({ name: 'Studio' }),
    acme: await world.cloud({ name: 'Acme', kind: 'team' }),
    office: await world.server({ name: 'Office' }),
  }
  type Name = keyof typeof servers
  for (const server of Object.values(servers)) await window.signIn(server)
  const saved = (id: Name): RemoteEntry => ({ id, kind: 'remote', name: servers[id].name, origin: servers[id].origin })
  const listed = { id: 'listed', role: 'owner' as const }
  const places = {
    cloud: { ...saved('cloud'), home: true as const },
    studio: { ...saved('studio'), cloud: listed },
    acme: { ...saved('acme'), team: listed },
    office: saved('office'),
  }

  /** What the rest of the app knows. A test changes it as it goes. */
  const facts = {
    status: 'signed-out' as SignIn['status'],
    account: 'ada',
    /** The hosted service's words. */
    power: {} as { [name in Name]?: CloudPower['state'] },
    /** The server of the person's own that their bots moved to. */
    ownHome: undefined as Name | undefined,
    othersAllowed: false,
    reconnects: [] as string[],
    places: Object.values(places) as RemoteEntry[],
  }
  const isSignedIn = () => facts.status === 'connected'
  const powerOf = (origin: string): CloudPower | undefined => {
    const name = (Object.keys(servers) as Name[]).find((one) => servers[one].origin === origin)
    const state = name && isSignedIn() ? facts.power[name] : undefined
    return state && { state, since: 1, sleeps: true }
  }
  const gate = createCloudPowerGate({ power: () => powerOf(servers.cloud.origin), clock })
  interface Told {
    readonly name: Name
    readonly route: string
    readonly body: unknown
    readonly secret: string | null
  }
  /** Each request of lending, with what was told in it. */
  const told: Told[] = []
  /** How this computer said that it is, as it asked what bots need of it. */
  const reports: Told[] = []
  const fetch: Fetch = (url, init) => {
    const name = (Object.keys(servers) as Name[]).find((one) => url.startsWith(servers[one].origin))
    const route = /\/api\/shared-computers\/(?:.*\/)?(\w+)$/.exec(url)?.[1]
    const secret = new Headers(init.headers).get('x-kiv-computer-secret')
    if (name && route)
      (route === 'asks' ? reports : told).push({ name, route, body: JSON.parse(String(init.body)), secret })
    return window.fetch(url, init)
  }
  const done: Done[] = []
  const log: string[] = []
  let looks = 0
  let summary: LendingSummary | undefined
  const path = join(folder, 'data', 'computer-sharing.json')

  /** The app starts. */
  async function open(given: Partial<LendingNeeds> = {}) {
    const isOwnHome = (place?: RemoteEntry) => place !== undefined && place.id === facts.ownHome
    const sharing = createComputerSharing({
      path,
      secrets: keyring.secrets,
      fetch,
      home,
      places: () => facts.places,
      ownClouds: () => [
        ...(isSignedIn() ? [places.cloud, places.studio] : []),
        ...(facts.ownHome ? [places[facts.ownHome]] : []),
      ],
      myCloud: () => (isSignedIn() ? places.cloud : undefined),
      signIn(place) {
        if (isOwnHome(place)) {
          const server = servers[place?.id as Name]
          return { status: 'connected', accountId: `own:${server.identity()}`, origin: server.origin }
        }
        const origin = place?.id === 'studio' ? servers.studio.origin : servers.cloud.origin
        const isKnown = facts.status !== 'signed-out' && facts.status !== 'restoring'
        return {
          status: facts.status,
          accountId: isKnown ? facts.account : null,
          origin: isSignedIn() ? origin : null,
        }
      },
      gate,
      powerOf,
      async reconnect(origin) {
        facts.reconnects.push(origin)
        const server = Object.values(servers).find((one) => one.origin === origin) as RunningPlace
        await window.signIn(server)
        return true
      },
      othersAllowed: async () => facts.othersAllowed,
      execute: simpleJobs,
      async lookAtFolder(picked, { homeEdits }) {
        looks += 1
        return checkFolder({ picked, home, homeEdits })
      },
      protectedPaths: () => [],
      record: (what) => void done.push(what),
      onChange(next) {
        summary = next
      },
      clock,
      dayClock: clock,
      t: englishText.t,
      log: (line) => void log.push(line),
      ...given,
    })
    t.after(sharing.close)
    await sharing.start({ others: facts.othersAllowed })
    await clock.pass(0)
    return sharing
  }

  return {
    folder,
    home,
    clock,
    world,
    window,
    keyring,
    gate,
    servers,
    places,
    facts,
    done,
    log,
    path,
    open,
    summary: () => summary,
    /** How often somebody looked at a folder. */
    looks: () => looks,
    file: () => jsonFile(path).read() as { records: Record<string, Record<string, unknown>>; automatic: object },
    told,
    reports,
    /** What a place was asked for lending, by the last part of each route. */
    asked: (name: Name) => told.flatMap((one) => (one.name === name ? one.route : [])),
    /** Somebody else signs in at a place. */
    async invite(name: Name) {
      const code = servers[name].admit(undefined, { role: 'member' })
      await world.fetch(`${servers[name].origin}/api/auth/pair`, { method: 'POST', body: JSON.stringify({ code }) })
    },
    /** Tells a bot of a place something. Answers with what it said by then. */
    async tell(name: Name, text: string, within = 5_000): Promise<string> {
      const owner = await ownerAt(world, servers[name])
      const { bots } = (await owner.call('GET', '/api/bots?messages=0')).body as { bots: { id: string }[] }
      const { threadId } = Object((await owner.call('POST', `/api/bots/${bots[0]?.id}/messages`, { text })).body)
      for (const end = clock.now() + within; ; await clock.pass(100)) {
        const { messages } = Object((await owner.call('GET', `/api/threads/${threadId}/messages`)).body)
        const { role, text: said } = messages.at(-1)
        if (role === 'bot' || clock.now() >= end) return role === 'bot' ? said : ''
      }
    },
  }
}
