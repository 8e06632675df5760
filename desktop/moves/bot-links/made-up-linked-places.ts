import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { Question } from '../../../platform/desk.ts'
import type { RunningPlace } from '../../../server/machine.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import { jsonFile } from '../../ground/json-file.ts'
import { type Fetch, send } from '../../ground/requests.ts'
import type { EnvironmentEntry, RemoteEntry } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { createOwnServers } from '../../places/places-together/own-servers.ts'
import type { TunnelState } from '../../places/places-together/way-to-server.ts'
import { createBotLinks } from './bot-links.ts'
import { createLinkConsent } from './link-consent.ts'

const YEAR_2026 = Date.UTC(2026, 0, 1)
export const MINUTE = 60_000
export const HOUR = 60 * MINUTE

/** All places of a person in one process and in made-up time, with the app's links between them. */
export async function createLinkedPlaces(t: TestContext, { quietMs = 0 } = {}) {
  const home = mkdtempSync(join(tmpdir(), 'links-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  await clock.pass(YEAR_2026)
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const places = {
    computer: await world.server({ name: 'Attic' }),
    cloud: await world.cloud({ name: 'My Cloud', wakesMs: 0 }),
    office: await world.server({ name: 'Office' }),
  }
  const window = openWorldWindow(world)
  for (const place of Object.values(places)) await window.signIn(place)
  const entry: RemoteEntry = { id: 'office', kind: 'remote', name: 'Office', origin: places.office.origin }

  /** What the rest of the app knows. A test changes it as it goes. */
  const facts = {
    origin: places.cloud.origin as string | undefined,
    account: 'ana' as string | undefined,
    signedOut: false,
    asleep: false,
    since: 1,
    /** Whether the hosted service answers how My Cloud is. */
    serviceAnswers: true,
    /** The person's choice, and what the switch comes to. */
    chosen: true as boolean | undefined,
    on: true,
    /** Nobody can read the switch. */
    unreadable: false,
    off: [] as string[],
    environments: [entry] as EnvironmentEntry[],
    /** Whether that is all that was saved. */
    whole: true,
    tunnel: undefined as TunnelState | undefined,
    /** The server that runs on this computer. */
    here: places.computer as RunningPlace,
    /** The person uses this computer's page, and has another question to answer there. */
    inUse: true,
    busy: false,
    /** The button that they press in a box; -1 closes it. */
    presses: -1,
  }
  const seen = { changes: 0, asked: 0, naps: 0, proofs: 0, questions: [] as Question[], log: [] as string[] }
  const log = (line: string) => void seen.log.push(line)
  const local = (route: string, init: RequestInit) =>
    send(facts.here.origin + route, { ...init, fetch: window.fetch, clock, credentials: 'include' })
  /** What the app asked of other places, in order. */
  const sent: string[] = []
  const noting =
    (fetch: Fetch): Fetch =>
    (url, init) => {
      const { origin, pathname } = new URL(url)
      const place = Object.values(places).find((one) => one.origin === origin)
      sent.push(
        `${place?.name}: ${init.method ?? 'GET'} ${pathname}${init.credentials === 'include' ? ' signed in' : ''}`,
      )
      return fetch(url, init)
    }
  const net = { fetch: noting(world.fetch), cookieFetch: noting(window.fetch), clock, log }
  const files = {
    seen: join(home, 'places-seen.json'),
    links: join(home, 'server-cloud-links.json'),
    answers: join(home, 'server-link-answers.json'),
  }
  /** What the person said of Office long ago, unless a test has them asked. */
  const allowed = { account: 'ana', place: entry.id, environmentId: places.office.identity(), yes: true }
  jsonFile(files.answers).write({ v: 1, answers: [allowed] })
  const isOn = () => facts.on && !facts.unreadable

  function launch() {
    const own = createOwnServers({
      ...net,
      environments: () => facts.environments,
      isWhole: () => facts.whole,
      local,
      tunnel: () => facts.tunnel,
      mine: () => facts.origin,
      home: () => undefined,
      file: jsonFile(files.seen),
      account: () => facts.account,
      switchedOn: isOn,
      placeOff: (key) => facts.off.includes(key),
      focused: () => true,
      changed() {},
      date: clock.now,
    })
    const links = createBotLinks({
      ...net,
      local,
      cloud: () => facts,
      cloudName: () => 'My Cloud',
      since: () => facts.since,
      async powerChecked() {
        seen.asked += 1
        return facts.serviceAnswers
      },
      napped() {
        seen.naps += 1
        facts.asleep = true
      },
      proved() {
        seen.proofs += 1
        facts.asleep = false
      },
      wanted: () => isOn() && facts.origin !== undefined && facts.account !== undefined,
      switchedOff: () => !facts.on && !facts.unreadable,
      chosen: () => facts.chosen,
      own,
      environments: () => facts.environments,
      tunnel: () => facts.tunnel,
      lentAs: () => undefined,
      consent: createLinkConsent({
        file: jsonFile(files.answers),
        account: () => facts.account,
        inUse: () => facts.inUse,
        desk: {
          asking: () => (facts.busy ? Promise.resolve() : undefined),
          async ask(question) {
            seen.questions.push(question)
            return facts.presses
          },
        },
        mainWindow: () => undefined,
        answered: () => links.lookAnew(),
        t: englishText.t,
        log,
      }),
      file: jsonFile(files.links),
      changed() {
        seen.changes += 1
      },
      quietMs,
    })
    t.after(links.close)
    return { own, links }
  }
  const app = launch()

  /** What a place says when its owner asks. */
  async function ask(name: keyof typeof places, route: string, init: RequestInit = {}) {
    const answer = await window.fetch(places[name].origin + route, { ...init, credentials: 'include' })
    return JSON.parse(await answer.text())
  }

  return {
    ...app,
    ...{ places, world, window, clock, local, facts, seen, files, entry },
    /** The app starts again, while no place does. */
    launch() {
      app.links.close()
      return launch()
    },
    /** Turns the person's switch. */
    turn(on: boolean) {
      Object.assign(facts, { on, chosen: on })
    },
    /** The list is read, and then all links are looked at. */
    async look({ own, links } = app) {
      own.look()
      await own.settled()
      own.look()
      await own.settled()
      await links.lookAnew()
      await settle()
    },
    /** What a place was asked since the last look at it, without what its links ask by themselves. */
    asked(name: keyof typeof places): string[] {
      const place = places[name]
      const all = place.asked()
      const fresh = all.slice(counted.get(place) ?? 0)
      counted.set(place, all.length)
      return fresh
        .filter(({ url }) => /bot-link(?!\/(call|invited))|well-known/.test(url))
        .map(({ method, url, headers }) => `${method} ${url.replace(WHO, 'who')}${headers.cookie ? ' signed in' : ''}`)
    },
    ask,
    /** The places that this computer's server is linked with. */
    linked: async () => ((await ask('computer', '/api/bot-link')).links as { kind: string }[]).map(({ kind }) => kind),
    /** The places whose bots may send work to another place. */
    guests: async (name: keyof typeof places) =>
      ((await ask(name, '/api/bot-link/commands')).places as { kind: string }[]).map(({ kind }) => kind),
    kept: () => JSON.parse(readFileSync(files.links, 'utf8')).servers,
    /** What the app asked of other places since the last look at it. */
    sent: () => sent.splice(0),
  }
}
const WHO = '/.well-known/marlzelk/environment'
const counted = new WeakMap<RunningPlace, number>()
