import type { JsonFile } from '../../desktop/ground/json-file.ts'
import type { MoveCheck } from '../../desktop/moves/cloud-send/check/check.ts'
import { emptyResult } from '../../desktop/moves/cloud-send/outcome.ts'
import { type CloudSendSnapshot, snapshotOf } from '../../desktop/moves/cloud-send/snapshot.ts'
import type { OneHomeJournal } from '../../desktop/moves/one-home/journal.ts'
import type { WaysHome } from '../../desktop/moves/one-home/move.ts'
import type { OneHomeCloud, OneHomeNeeds } from '../../desktop/moves/one-home/needs.ts'
import { createOneHome } from '../../desktop/moves/one-home/one-home.ts'
import { waysHome } from '../../desktop/moves/one-home/ways-home/ways-home.ts'
import { createMadeUpClock } from './made-up-clock.ts'

export const NOON = 1_700_000_000_000
export const MINUTE = 60_000
export const HOUR = 60 * MINUTE
const ANA: OneHomeCloud = {
  origin: 'https://ana.example',
  machine: 'https://ana.example',
  account: 'ana',
  ready: true,
  moves: true,
  ended: false,
  paid: true,
  signIn: 'laptop',
  verified: true,
}
const WHOLE: MoveCheck = {
  ok: true,
  gaps: {
    items: [],
    parts: [],
    memory: [],
    rooms: [],
    connections: [],
    conversations: [],
    files: [],
    runs: [],
    journal: [],
    learned: [],
    teams: [],
    settings: [],
  },
  chats: [],
  attachments: [],
  tooBig: [],
  secrets: { equal: [], differs: [], missing: [] },
  names: {},
  owners: {},
}
export const missing = (gaps: Partial<MoveCheck['gaps']>): MoveCheck => ({
  ...WHOLE,
  ok: false,
  gaps: { ...WHOLE.gaps, ...gaps },
})

function memoryFile(value?: unknown): JsonFile & { readonly text: () => string } {
  let text = JSON.stringify(value ?? null)
  return {
    read: () => JSON.parse(text),
    write(next) {
      text = JSON.stringify(next)
    },
    text: () => text,
  }
}

/** A move whose both ends are made up: each says what the test wants, and all that is asked of them is listed. */
export function madeUpMove(stored?: Partial<OneHomeJournal>) {
  const clock = createMadeUpClock()
  const now = () => NOON + clock.now()
  const cloud = { origin: 'https://ana.example', account: 'ana' }
  const files = { journal: memoryFile(stored && { v: 1, cloud, ...stored }), keep: memoryFile() }
  const did: string[] = []
  const log: string[] = []
  const ends = {
    cloud: ANA as OneHomeCloud | null,
    /** This computer's server doesn't answer. */
    silent: false,
    frozen: stored?.phase !== undefined && ['final', 'check', 'switch', 'done'].includes(stored.phase),
    ownCopy: true,
    marker: {},
    typedAt: 0,
    /** How far this computer's clock is ahead of the service's. */
    ahead: 0,
    /** What each is answered with; a function decides anew each time, and may fail. */
    pass: (_: { final: boolean; files: boolean }): unknown => undefined,
    check: () => WHOLE,
    mirror: () => {},
    freeze: (): { frozen: true } | { busy: string; what?: string } => ({ frozen: true }),
    unfreeze: () => {},
    turn: (): { name: string } | null => null,
    choosing: () => false,
    status: (_request: string) => 200,
    here: { items: [{ key: 'bot:scout', kind: 'bot' }], automations: [{ key: 'routine:r1', on: true }] } as object,
    there: { items: [{ key: 'bot:scout', kind: 'bot' }], automations: [{ key: 'routine:r1', on: false }] } as object,
    result: emptyResult(true),
    running: null as CloudSendSnapshot['running'],
    /** Nothing that only one place may hold has gone there. */
    tookNothing: false,
  }
  const does = <Answer>(what: string, answer: () => Answer) => {
    did.push(what)
    return answer()
  }

  const session = {
    origin: ANA.origin as string,
    async call(method: string, route: string) {
      if (method !== 'GET') did.push(`${method} ${route}`)
      const status = ends.status(`${method} ${route}`)
      return { ok: status < 400, status, own: true, body: method === 'GET' ? ends.there : {} }
    },
  } as unknown as Awaited<ReturnType<OneHomeNeeds['session']>>
  const needs: OneHomeNeeds = {
    signInKnown: () => true,
    cloud: () => ends.cloud,
    ownCopy: () => ends.ownCopy,
    send: {
      async move({ final = false, files = true }) {
        await does(final ? (files ? 'final pass' : 'top-up') : 'copy pass', () => ends.pass({ final, files }))
        return { at: now(), reason: 'move', result: ends.result }
      },
      check: async () => does('check', ends.check),
      mirror: async () => does('mirror', ends.mirror),
      switches: () => new Map([['routine:r1', true]]),
      snapshot: () => ({
        ...snapshotOf({ place: 'ready' }, { record: null, running: ends.running, checking: null }),
        whole: { at: 1, reason: 'move', result: ends.result },
      }),
      known: () => [],
      setItem: (key) => does(`${key} anew`, () => {}),
      letGo: async () => does('let go', () => true),
      tookNothing: () => ends.tookNothing,
      takeBack: async () => does('take back', () => true),
    },
    local: {
      call: async () => ({ ok: true, status: 200, own: true, body: {} }),
      json: async (route) => (route.startsWith('/api/cloud-send/manifest') ? ends.here : { bots: [{ cwd: '/work' }] }),
      bytes: async () => undefined,
      upload: async () => ({ ok: true, status: 200, own: true, body: {} }),
      async freeze() {
        const answer = does('freeze', ends.freeze)
        ends.frozen = 'frozen' in answer
        return answer
      },
      async unfreeze() {
        does('unfreeze', ends.unfreeze)
        ends.frozen = false
      },
      async frozen() {
        if (ends.silent) throw new Error('No answer.')
        return ends.frozen
      },
      marker: async () => ({ frozen: ends.frozen, cloud: cloud.origin, ...ends.marker }),
      forget: async () => does('forget', () => {}),
    },
    session: async () => ({ ...session, close: async () => {} }),
    lease: {
      take: async () => ends.turn(),
      release: async () => does('end turn', () => {}),
    },
    choosing: async () => ends.choosing(),
    lastInput: () => ends.typedAt,
    today: () => now() - ends.ahead,
    idle: () => undefined,
    installation: async () => 'laptop',
    me: async () => ({ holder: 'laptop', environmentId: 'env-1', names: ['Laptop'] }),
    version: '1.0.0',
    lend: async (folders) => does(`lend ${folders}`, () => {}),
    openHome: () => does('open home', () => {}),
    openLocal: () => does('open local', () => {}),
    restart() {},
    settled: async () => {},
    reportMove: async () => does('report', () => true),
  }
  const start = (changes: Partial<OneHomeNeeds> = {}, ways: Partial<WaysHome> = {}) =>
    createOneHome({
      ways: { ...waysHome, ...ways },
      needs: { ...needs, ...changes },
      files,
      clock: { ...clock, now },
      log: (line) => log.push(line),
    })
  return {
    clock,
    now,
    ends,
    needs,
    log,
    start,
    files,
    journal: () => JSON.parse(files.journal.text()) as OneHomeJournal | null,
    /** What happened since this was asked last, without the turns that nobody contests. */
    did: () => did.splice(0).filter((one) => one !== 'end turn'),
    didAll: () => did.splice(0),
  }
}
