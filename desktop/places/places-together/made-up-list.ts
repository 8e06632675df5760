import assert from 'node:assert/strict'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import type { RunningPlace } from '../../../server/machine.ts'
import { openWorld } from '../../../server/world.ts'
import { createMadeUpClock, settle } from '../../../test/support/made-up-clock.ts'
import { openWorldWindow } from '../../../test/support/world-window.ts'
import { type Sending, send } from '../../ground/requests.ts'
import type { ShownPlace } from './clicks.ts'
import { noClicks, noServers, noSessions } from './made-up-neighbours.ts'
import { createPlacesTogether } from './places-together.ts'
import type { TogetherFacts } from './together-facts.ts'
import { togetherPrefFile } from './together-file.ts'

const YEAR_2026 = Date.UTC(2026, 0, 1)

/** The one list over a real My Cloud and a real server of this computer, in one process and in made-up time. */
export async function createMadeUpList(t: TestContext, given: Partial<TogetherFacts> = {}) {
  const home = mkdtempSync(join(tmpdir(), 'one-list-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  await clock.pass(YEAR_2026)
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  const places = { cloud: await world.cloud({ name: 'My Cloud' }), computer: await world.server({ name: 'computer' }) }
  const window = openWorldWindow(world)
  for (const place of Object.values(places)) await window.signIn(place)
  const ask = ({ origin }: RunningPlace, route: string, init: Partial<Sending>) =>
    send(origin + route, { fetch: window.fetch, clock, ...init, credentials: 'include' })

  /** What the rest of the app knows. A test changes it as it goes. */
  const facts = {
    origin: places.cloud.origin as string | undefined,
    account: 'a1' as string | undefined,
    workspace: 'profile:default' as string | undefined,
    shown: 'computer' as ShownPlace | undefined,
    focused: true,
    /** What the hosted service answers about My Cloud; undefined when it doesn't. */
    word: 'awake' as 'awake' | 'asleep' | undefined,
    asleep: false,
    waking: false,
  }
  const seen = { changes: 0, joinings: 0, checks: 0, log: [] as string[] }
  const file = join(home, 'places-together.json')

  const together = createPlacesTogether({
    file: togetherPrefFile(file, clock.now),
    cloud: () => facts,
    computer: () => facts.workspace,
    async powerChecked() {
      seen.checks += 1
      if (facts.word) facts.asleep = facts.word === 'asleep'
      return facts.word !== undefined
    },
    local: (route, init) => ask(places.computer, route, init),
    cloudFetch: window.fetch,
    fallsAsleep(answer) {
      const sleeps = answer.headers.get('x-kiv-cloud-power') === 'asleep'
      if (sleeps) facts.asleep = true
      return sleeps
    },
    shown: () => facts.shown,
    focused: () => facts.focused,
    circles: () => [],
    cloudCircle: () => undefined,
    servers: () => noServers,
    sessions: () => noSessions,
    clicks: () => noClicks,
    links: { addressing: () => undefined, place: () => undefined, commands: () => undefined },
    lending: { commands: () => undefined, turnedOn() {} },
    afterChange: [{ name: 'page', run: () => (seen.changes += 1) }],
    afterJoining: [{ name: 'links', run: () => (seen.joinings += 1) }],
    clock,
    today: clock.now,
    startQuietMs: 0,
    log: (line) => void seen.log.push(line),
    ...given,
  })
  t.after(together.close)

  return {
    together,
    facts,
    seen,
    clock,
    places,
    /** What the page of a place is told, once the reads that it started are over. */
    async told(asking: 'computer' | 'cloud' = 'computer') {
      together.state(asking)
      await settled()
      return together.state(asking)
    },
    settled,
    /** How a place was asked since the last look. */
    asked: (name: keyof typeof places) => newlyAsked(places[name]),
    file: {
      write: (text: unknown) => writeFileSync(file, typeof text === 'string' ? text : JSON.stringify(text)),
      text: () => (existsSync(file) ? readFileSync(file, 'utf8') : undefined),
      read: () => JSON.parse(readFileSync(file, 'utf8')),
      path: file,
    },
    /** Makes a bot at a place, with the last words of its chat. */
    async bot(name: keyof typeof places, fields: { readonly name: string; readonly [field: string]: unknown }) {
      const answer = await ask(places[name], '/api/bots', { method: 'POST', json: fields })
      assert.equal(answer.status, 200)
      return ((await answer.json()) as { bot: { id: string; threadId: string } }).bot
    },
  }

  async function settled() {
    // In-process answers take a few turns.
    for (let turn = 0; turn < 20; turn += 1) await settle()
  }
}

const counted = new WeakMap<RunningPlace, number>()
function newlyAsked(place: RunningPlace) {
  const all = place.asked()
  const fresh = all.slice(counted.get(place) ?? 0)
  counted.set(place, all.length)
  return fresh
}
