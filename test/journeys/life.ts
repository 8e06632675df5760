import { randomUUID } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ControlState } from '../../server/control.ts'
import { openWorld } from '../../server/world.ts'
import { ownerAt } from '../support/pass-between.ts'
import { type Computer, type Job, openComputer } from './computer.ts'
import { drawFrom } from './made-up-chance.ts'
import { beginAnew, pass, passUntil, settled } from './made-up-time.ts'

export const MINUTE = 60_000
export const HOUR = 60 * MINUTE

/** Of the move to a server of the person's own. */
export const OWN_HOME = 'own-home.json'

/** Ben's bot, and what he said to it. */
export const BENS = 'bens-own'

/** What the person said, or had a bot write down, and which bot took it. */
interface Said {
  readonly id: string
  readonly bot: string
}

/** What there is of all that the person made, by its ids. */
export interface Holds {
  readonly said: readonly string[]
  readonly bots: readonly string[]
  readonly routines: readonly string[]
}

/**
 * One person's life with the app: their computers, their account and its Cloud, and what they know of it themselves.
 * Everything else is looked up where it lies.
 */
export async function openLife(seed: number) {
  await settled()
  beginAnew()
  drawFrom(seed)
  const home = mkdtempSync(join(tmpdir(), 'life-'))
  const world = await openWorld({ home, sockets: false })
  const hosted = await world.hosted()
  const cloud = await world.cloud({ name: 'My Cloud', of: ['ana@example.com'], wakesMs: 20_000 })
  const bens = await world.cloud({ name: "Ben's Cloud", of: ['ben@example.com'] })
  const acme = await world.cloud({ name: 'Acme', kind: 'team', of: ['ana@example.com', 'ben@example.com'] })
  const garage = await world.server({ name: 'Garage' })
  hosted.clouds().change(cloud.identity(), { moves: true })
  const computer = (name: string): Computer => {
    const folder = join(home, name.toLowerCase())
    mkdirSync(folder)
    return openComputer({ name, folder, world, hosted: hosted.origin, worked: (job) => life.jobs.push(job) })
  }
  // Nobody reads what they were asked.
  for (const server of [hosted, cloud, bens, acme, garage]) server.wish({ record: false })
  const ben = await ownerAt(world, bens)
  await ben.call('POST', '/api/bots', { id: BENS, name: 'Bean' })
  await ben.call('POST', `/api/bots/${BENS}/messages`, { text: BENS, threadId: BENS, sendId: BENS })
  let portal: ReturnType<typeof world.organization> | undefined
  const life = {
    home,
    world,
    hosted,
    cloud,
    /** Somebody else's, who uses this computer too. */
    bens,
    /** A team that both are in. */
    acme,
    /** A server of the person's own. */
    garage,
    /** The one that the person sits at. */
    laptop: computer('Laptop'),
    /** Their second one, once they have it. */
    desk: undefined as Computer | undefined,
    computers: (): readonly Computer[] => [life.laptop, ...(life.desk ? [life.desk] : [])],
    /** The person sits at their second computer for a moment: whatever happens to the laptop happens to that. */
    async atDesk<Done>(work: (desk: Computer) => Done): Promise<Awaited<Done>> {
      const { laptop } = life
      life.desk ??= computer('Desk')
      const desk = life.desk
      Object.assign(life, { laptop: desk, desk: laptop })
      try {
        return await work(desk)
      } finally {
        Object.assign(life, { laptop, desk })
      }
    },
    /** Where the one move of all its bots stands: to My Cloud, or to a server of the person's own. */
    journal: (computer?: Computer, file = 'one-home.json'): { readonly phase?: string; readonly knownAs?: string } => {
      try {
        return Object(JSON.parse(readFileSync((computer ?? life.laptop).file(file), 'utf8')))
      } catch {
        return {}
      }
    },
    /** Its bots are My Cloud's, too: each runs them while the other one rests. */
    sharesBots(): boolean {
      const file = life.laptop.file('home-mirror.json')
      const { clouds } = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
      return clouds?.[cloud.origin]?.on === true
    },
    /** All its bots live elsewhere. */
    isAway: () => [life.journal(), life.journal(life.laptop, OWN_HOME)].some(({ phase }) => phase === 'done'),
    /** Everything that was said and taken. */
    said: [] as Said[],
    /** What the person wrote last into each of their files. */
    wrote: new Map<string, string>(),
    /** What a bot made of a file in a lent folder's copy, and what it had read there. */
    changed: [] as { readonly name: string; readonly read: string; readonly text: string }[],
    /** What bots did on the person's computers by themselves since somebody looked. */
    jobs: [] as Job[],
    /** The person's, once their computer is signed in there. */
    organization: () => {
      portal ??= world.organization({ name: 'Acme Works' })
      return portal
    },
    /** What is in each backup that the organization has, by its id. */
    backups: new Map<string, Holds>(),
    /** Who used the laptop when somebody looked last. */
    inUse: undefined as string | undefined,
    /** What the person's phones prove themselves with, by the computer that let them in. */
    phones: new Map<Computer, string>(),
    /** Those that were removed there. */
    shutOut: [] as (readonly [Computer, token: string])[],
    /** They removed or renamed some: what a bot made may be gone with that. */
    hasTidied: false,
    /** Bots that the person made, wherever. */
    bots: [] as string[],
    routines: [] as string[],
    count: 0,
    /** It was the home of all bots when the person took it off the list: it goes on by itself. */
    gaveUpGarage: false,
    /** They had bots move to the Cloud of whoever was signed in. */
    hasSent: false,
    /** Which account each of the laptop's sessions at a Cloud came with. */
    sessions: new Map<string, string>(),

    /** What the service says of the person's own Cloud. */
    cloudIs: () =>
      hosted
        .clouds()
        .all()
        .find(({ machine }) => machine?.identity() === cloud.identity())?.status,
    /** It still runs. */
    hasCloud: () => life.cloudIs() === 'ready',

    /** What happens to requests at one of the places or at the service. */
    trouble(where: 'cloud' | 'hosted' | 'garage' | 'acme', ...wishes: NonNullable<ControlState['wishes']>) {
      life[where].wish({ record: false, wishes })
    },

    /** The person asks for something on the page that their computer shows, or on their phone's where that is off. */
    ask: (route: string, body: object) => passUntil(life.askNow(route, body)).catch(() => undefined),
    async askNow(route: string, body: object, method = 'POST'): Promise<Record<string, unknown> | undefined> {
      const init = {
        method,
        headers: { 'content-type': 'application/json' },
        body: JSON.stringify(body),
      }
      const { laptop } = life
      try {
        if (laptop.isOn()) {
          const { origin, pathname } = new URL(laptop.shown())
          if (origin === cloud.origin && !life.hasCloud()) return undefined
          // What is written in a workspace that stands in for bots who live elsewhere is none of theirs.
          if (origin.startsWith('http://127.') && life.isAway()) return undefined
          // Ana wants nothing of Ben's bots.
          if (origin === bens.origin) return undefined
          // Nobody follows what is made in another workspace.
          if (new URL(origin).hostname === '127.0.0.1' && !laptop.runsOwnCopy()) return undefined
          // A page of this computer's that only says what it waits for.
          if (!origin.startsWith('http') || pathname === '/home') return undefined
          const answer = await laptop.fetch(origin + route, init)
          return answer.ok ? Object(await answer.json()) : undefined
        }
        if (!life.hasCloud()) return undefined
        const phone = await ownerAt(world, cloud)
        const answer = await phone.call(method, route, body)
        return answer.ok ? Object(answer.body) : undefined
      } catch {
        // Nobody answered: the person sees that it didn't go.
        return undefined
      }
    },

    /** My Cloud in a browser of the person's, which wakes it. */
    phone: () => passUntil(ownerAt(world, cloud)),

    /** The person clicks on a place of another account that is signed in on this computer. */
    async turnTo(
      computer: Computer,
      choose: (others: readonly { id: string; email: string }[]) => { id: string } | undefined,
    ) {
      const { places = [] } = Object(await computer.askOnSheet('workspaces:places').catch(() => undefined))
      const others = places.filter(({ email }: { email?: string }) => email)
      const chosen = others.length ? choose(others) : undefined
      if (chosen) await computer.askOnSheet('workspaces:open', chosen.id).catch(() => {})
    },

    /** By a code that comes by mail, beside the account in use. */
    async signInBeside(email: string) {
      const { laptop } = life
      const sent = Object(await laptop.askOnSheet('accounts:add-start', email).catch(() => undefined))
      if (sent.outcome !== 'sent') return
      const mails = readFileSync(join(hosted.dataDir, 'mail.log'), 'utf8').trim().split('\n')
      await laptop.askOnSheet('accounts:add-verify', JSON.parse(String(mails.at(-1))).code).catch(() => {})
    },

    async signIn(email: string) {
      const { laptop } = life
      const { status } = Object(await laptop.ask('cloud-account:state').catch(() => undefined))
      const again = status === 'reauth-required'
      await laptop.ask(`cloud-account:${again ? 'signInAgain' : 'begin'}`).catch(() => {})
      const shown = laptop.desktop().seen.opened.at(-1)
      const code = URL.parse(String(shown))?.searchParams.get('code')
      if (!code) return
      const body = JSON.stringify({ code, email })
      // They give up on a service that says nothing.
      await passUntil(world.fetch(`${hosted.origin}/cloud/desktop/device`, { method: 'POST', body })).catch(() => {})
      await pass(10_000)
    },

    /** What came of this life, down to the next thing that chance would bring: the same for each telling. */
    told(): string {
      const { log } = life.laptop
      const logged = existsSync(log) ? readFileSync(log, 'utf8') : ''
      return [logged, JSON.stringify(world.runs()), randomUUID()]
        .join('\n')
        .replaceAll(home, '')
        .replaceAll(tmpdir(), '')
    },

    async end() {
      for (const one of life.computers()) if (one.isOn()) await one.kill()
      await world.close()
      // Each launch of an app listened for this process's end, and would stay in memory.
      for (const event of ['exit', 'SIGINT', 'SIGTERM', 'SIGHUP']) process.removeAllListeners(event)
      rmSync(home, { recursive: true, force: true })
    },
  }
  return life
}
export type Life = Awaited<ReturnType<typeof openLife>>
