import type { CloudAnswer, OwnerSession } from '../../cloud/sessions/owner-session.ts'
import { unanswered } from '../../cloud/sessions/unanswered.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import { createTurns } from '../../ground/turns.ts'
import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import { attentiveSession } from './attentive-session.ts'
import { type CheckStep, checkMove, type MoveCheck } from './check/check.ts'
import { aboutKind, itemKey, type SendSummary } from './kinds.ts'
import { letGo } from './let-go.ts'
import { createMirror } from './mirror/mirror.ts'
import { CloudSendError, emptyResult, type SendOutcome, sentence } from './outcome.ts'
import type { Carriers, TeamMove } from './pass.ts'
import { UNCOUNTED } from './passes.ts'
import { type PatienceNeeds, patientSession } from './patience.ts'
import { waitingRows } from './plan.ts'
import { planByRecord } from './recorded-plan.ts'
import { addCounts, sentCounts } from './send-counts.ts'
import { runPass } from './send-pass.ts'
import type { SendRecord } from './send-record.ts'
import type { SendRecords } from './send-records.ts'
import { type CloudSendSnapshot, type Compared, type Progress, snapshotOf, summedUp } from './snapshot.ts'
import { type AskedSource, createSource, noAnswerHere, scopedTo } from './source.ts'
import { botsAmong, readSummary } from './summary.ts'
import { takeBack } from './take-back.ts'
import { askWhetherItTakesMoves } from './takes-move.ts'

/** Those that carry the conversations as well, unless only some items are asked for. */
const WHOLE_REASONS = ['button', 'my-cloud', 'menu', 'move']
const DISMISSED_MAX = 20_000

/** What the app signs in for, beside what the person sends. */
export type SessionFor = 'move' | 'mirror'

export interface SendTarget {
  /** Nothing while there is no Cloud. */
  origin(): string | null
  asleep(): boolean
  /** Reads as the person's own page there would. Fails when nothing answered. */
  read(route: string): Promise<CloudAnswer>
  /** Signs the app in as the Cloud's owner. In a move that counts as the person's use of it. */
  open(how?: SessionFor): Promise<OwnerSession>
}

interface CloudSendNeeds {
  readonly source: AskedSource
  readonly cloud: SendTarget
  readonly records: SendRecords
  readonly carriers: Carriers
  /** One bot on its way into a team, and nothing of the person's. */
  readonly team?: TeamMove
  readonly onChange?: (snapshot: CloudSendSnapshot) => void
  readonly t?: NativeText
  /** The time of day. */
  readonly now?: () => number
  readonly clock?: Clock
  /** What a move waits before it asks a silent Cloud again. */
  readonly blips?: readonly number[]
  /** How long a check waits for one. */
  readonly patience?: Pick<PatienceNeeds, 'stallMs' | 'waits'>
}

/** How often pages hear how far a send is. */
const COUNTS_MS = 100

/** The Cloud that this is meant for, by its address. If the person's own is another one by then, nothing goes there. */
interface ForCloud {
  readonly to?: string
}

export interface CheckOptions extends ForCloud {
  readonly scope?: string | null
  /** Credentials are compared as well. */
  readonly secrets?: boolean
  /** Whether the person has stopped the move. */
  readonly stopped?: () => boolean
}

export interface SendOptions extends ForCloud {
  /** "move" takes all that this side holds. */
  readonly reason?: string
  /** These items alone, with what belongs to them. */
  readonly keys?: readonly string[] | null
  /** Items that go although the Cloud changed them, too. */
  readonly force?: readonly string[]
  /** This side has stopped, and hands over what only one side may hold. */
  readonly final?: boolean
  /** Names a choice of bots that this side's server knows. */
  readonly scope?: string | null
  readonly files?: boolean
}

/**
 * Takes what one server holds to one Cloud: adds and updates there, and removes nothing. Each thing is recorded as soon
 * as it went, so that a send that was cut off goes on where it stopped.
 */
export function createCloudSend({
  source: asked,
  cloud,
  records,
  carriers,
  team,
  onChange = () => {},
  t = englishText.t,
  now = Date.now,
  clock = realClock,
  blips,
  patience,
}: CloudSendNeeds) {
  let compared: Compared = { place: 'none' }
  /** The Cloud that this was found at. */
  let comparedAt: string | null = null
  let checking: CheckStep | null = null
  let running: { readonly reason: string; progress?: Progress | undefined; phase?: 'chats' } | null = null
  /** Something goes of which no page tells. */
  let quiet = false
  const { inTurn } = createTurns()
  let sends = 0
  /** Calls off the next word of how far it is. */
  let comes: (() => void) | undefined

  const known = () => {
    const origin = cloud.origin()
    // What another Cloud held would count as sent to this one.
    if (origin !== comparedAt) compared = { place: 'none' }
    comparedAt = origin
    return origin === null ? null : records.cloud(origin)
  }

  const mirror = createMirror({
    source: createSource(asked),
    passes: asked.passes ?? UNCOUNTED,
    carriers,
    t,
    origin: () => cloud.origin() ?? throwNoCloud(),
    open: (origin) => open('mirror', origin),
    record: records.cloud,
    meet,
    quietly: (work) =>
      inTurn(async () => {
        quiet = true
        sends += 1
        // Nothing may be planned by what was there before.
        compared = { ...compared, there: undefined }
        try {
          return await work()
        } finally {
          quiet = false
          records.fold()
        }
      }),
  })

  return {
    ...mirror,
    snapshot,

    /** Looks at both sides and plans. A Cloud that sleeps stays asleep. */
    async compare(): Promise<CloudSendSnapshot> {
      const record = known()
      const origin = comparedAt
      if (!record) compared = { place: 'none' }
      else if (cloud.asleep()) compared = { ...compared, place: 'asleep' }
      else {
        const before = sends
        const found = await lookAtBoth()
        // What went meanwhile isn't in these lists, and must not count as removed there.
        if (!running && !quiet && sends === before) await compareBy(record, found, origin)
      }
      return publish()
    },

    /** Sends what waits, after whatever is being sent. Fails when it had to stop as a whole. */
    send(options: SendOptions = {}): Promise<SendOutcome> {
      // Somebody else can be signed in by the time that its turn comes.
      const { to = cloud.origin() ?? undefined } = options
      return inTurn(() => sendNow({ ...options, ...(to !== undefined && { to }) }))
    },

    /** Names all that a move carried and that the Cloud lacks. Nothing changes on either side. */
    async check({ scope = null, secrets = true, stopped, to }: CheckOptions = {}): Promise<MoveCheck> {
      const origin = cloud.origin()
      if (origin === null || (to !== undefined && to !== origin)) throw noCloud()
      const session = await open('move', origin)
      try {
        return await checkMove({
          source: createSource({ ...asked, scope }),
          session,
          record: () => records.cloud(origin),
          scoped: scopedTo(team),
          meet: () => meet(origin, session),
          // Bots that move by themselves leave copies behind that this side goes on using.
          withSecrets: secrets && !team && scope === null,
          // A team's bots remember nothing of the person.
          withMemory: !team,
          patience: { clock, timeOfDay: now, ...(stopped && { stopped }), ...patience },
          onStep(step) {
            const onlyCounts = step.step === checking?.step && step.until === checking.until
            checking = step
            if (onlyCounts) publishSoon()
            else publish()
          },
        })
      } catch (error) {
        const { code, progressed } = Object(error)
        if (code !== 'slow') throw error
        const words = sentence(reasonOf(error)) ?? 'My Cloud did not answer.'
        throw new CloudSendError('unreachable', words, { cause: (error as Error).cause, progressed })
      } finally {
        checking = null
        records.fold()
        publish()
        await session.close().catch(() => {})
      }
    },

    /**
     * Lets go here of what only one place may hold and the Cloud has taken, once a move switches. Answers whether nothing
     * is left; otherwise it can be called again.
     */
    letGo: (events?: ReadonlySet<string>) =>
      handedOver((session, record) => letGo({ source: createSource(asked), session, record }, events)),

    /** Whether that Cloud has taken nothing of the kind. */
    tookNothing: (from: string) => isFree(records.cloud(from)),

    /** The move is given up: the Cloud stops using that instead. Answers the same. */
    takeBack: () => handedOver((session, record) => takeBack({ session, record })),

    /** Bots that went there, or were found to be there as their own. */
    known: (): readonly string[] =>
      [...(known()?.all('sent').keys() ?? [])].filter((key) => key.startsWith(BOT)).map((key) => key.slice(BOT.length)),

    /** A bot that went to a Cloud has left it again, and lives here alone. */
    cameBack(bot: string, from: string) {
      const record = records.cloud(from)
      record.atOnce(() => {
        record.put('off', itemKey.bot(bot), 'removed')
        record.put('sent', itemKey.bot(bot), undefined)
      })
    },

    /** That Cloud's backup takes the place of what is here. */
    cameHome(from: string, items: SendSummary['items']) {
      const record = records.cloud(from)
      record.atOnce(() => {
        for (const { key, kind, parts } of items.values())
          if (aboutKind(kind).byContent) record.put('cameHome', key, parts)
      })
    },

    /** For each automation that a move carried: whether it was on here. */
    switches: (): ReadonlyMap<string, boolean> => new Map(known()?.all('on')),

    /** Whether an item goes at all. */
    setItem(key: string, on: boolean): CloudSendSnapshot {
      const record = known()
      if (!record) return snapshot()
      // What was removed there goes as new.
      if (on && record.get('off', key) === 'removed') record.put('sent', key, undefined)
      record.put('off', key, on ? undefined : 'you')
      const { here, there } = compared
      if (here && there) compared = { ...compared, ...summedUp(planByRecord({ record, here, there })) }
      return publish()
    },

    /** The person closed a line: the differences by their signature, or the result of a send. */
    dismiss(signature: string): CloudSendSnapshot {
      known()?.set('dismissed', signature.slice(0, DISMISSED_MAX))
      return publish()
    },

    /** What the last look found to wait; nothing when it found no Cloud that was ready. */
    waiting(): { readonly bots: number; readonly total: number } | null {
      const { place, plan } = known() ? compared : {}
      if (place !== 'ready' || !plan) return null
      const rows = waitingRows(plan.rows)
      return {
        bots: rows.filter(({ kind, state }) => kind === 'bot' && state === 'only-here').length,
        total: rows.length,
      }
    },
  }

  /** What only one place may hold, and the Cloud has taken. With nothing of it there is nobody to ask. */
  async function handedOver(settle: (session: OwnerSession, record: SendRecord) => Promise<boolean>) {
    const record = known()
    if (!record) throw noCloud()
    if (isFree(record)) return true
    const session = await open('move')
    try {
      return await settle(session, record)
    } finally {
      records.fold()
      await session.close().catch(() => {})
    }
  }

  async function sendNow(options: SendOptions): Promise<SendOutcome> {
    const origin = cloud.origin()
    const { reason = 'button', keys = null, to = origin } = options
    if (origin === null || to !== origin) throw noCloud()
    const whole = !keys && WHOLE_REASONS.includes(reason)
    const keep = (outcome: SendOutcome) => {
      const record = records.cloud(origin)
      record.set('last', outcome)
      if (whole) record.set('whole', outcome)
      return outcome
    }
    running = { reason }
    sends += 1
    // Nothing may be planned by what was there before.
    compared = { ...compared, there: undefined }
    publish()
    try {
      const { result, here, there } = await carry(origin, { ...options, reason, keys, whole })
      const record = records.cloud(origin)
      record.set('arrived', addCounts(record.value('arrived'), sentCounts(result)))
      const outcome = keep({ at: now(), reason, result })
      // An older list would tell of all that just went as removed there.
      await compareBy(record, { place: there ? 'ready' : 'unreachable', here, there }, origin)
      return outcome
    } catch (error) {
      const words = sentence(reasonOf(error)) ?? 'Nothing could be sent to My Cloud. Try again.'
      keep({ at: now(), reason, result: emptyResult(), error: words })
      if (unanswered(error)) compared = { ...compared, place: 'unreachable' }
      throw error
    } finally {
      running = null
      records.fold()
      publish()
    }
  }

  async function carry(
    origin: string,
    {
      reason,
      keys,
      whole,
      ...options
    }: SendOptions & { reason: string; keys: readonly string[] | null; whole: boolean },
  ) {
    const move = reason === 'move'
    const { scope = null, files = true, force = [] } = options
    const source = createSource({ ...asked, scope })
    const here = readSummary(await source.json(move ? scopedTo(team)('/api/cloud-send?move=1') : '/api/cloud-send'))
    if (!here) throw noAnswerHere()
    const result = emptyResult(move)
    const session = await open(move ? 'move' : undefined, origin)
    try {
      const there = await runPass({
        source,
        session: move
          ? attentiveSession(team ? session : patientSession(session, { clock, ...(blips && { blips }) }))
          : session,
        carriers,
        record: () => records.cloud(origin),
        here,
        result,
        keys,
        force,
        move,
        final: move && options.final === true,
        some: scope !== null,
        files,
        whole,
        team,
        t,
        meet: (session) => meet(origin, session),
        progress(done, total) {
          if (running) running.progress = done === undefined || total === undefined ? undefined : { done, total }
          publishSoon()
        },
        chatsBegin() {
          running = { reason, phase: 'chats' }
          publish()
        },
      })
      return { result, here, there }
    } finally {
      await session.close().catch(() => {})
    }
  }

  /** Fails unless the Cloud takes moves. What is remembered is then that of this Cloud. */
  async function meet(origin: string, session: OwnerSession) {
    const environmentId = await askWhetherItTakesMoves(session)
    if (environmentId) records.meet(origin, environmentId)
  }

  async function open(how?: SessionFor, origin = cloud.origin()): Promise<OwnerSession> {
    try {
      const session = await cloud.open(how)
      if (session.origin === origin) return session
      // Another account signed in just now.
      await session.close().catch(() => {})
      throw noCloud()
    } catch (cause) {
      const words = sentence(reasonOf(cause)) ?? 'This app could not sign in to My Cloud. Try again.'
      throw new CloudSendError('session', words, { cause })
    }
  }

  async function lookAtBoth(): Promise<Compared> {
    const source = createSource(asked)
    const [here, answer] = await Promise.all([
      source.json('/api/cloud-send').then(readSummary, () => undefined),
      cloud.read('/api/cloud-send').catch(() => undefined),
    ])
    if (!here) return { ...compared, place: 'local-unavailable' }
    if (!answer) return { here, place: cloud.asleep() ? 'asleep' : 'unreachable' }
    if (answer.own && answer.status === 404) return { here, place: 'outdated' }
    if (answer.own && (answer.status === 401 || answer.status === 403)) return { here, place: 'signed-out' }
    const there = answer.ok ? readSummary(answer.body) : undefined
    return { here, there, place: there ? 'ready' : 'unreachable' }
  }

  async function compareBy(record: SendRecord, found: Compared, origin: string | null) {
    const { place, here, there } = found
    comparedAt = origin
    if (place !== 'ready' || !here || !there) {
      compared = found
      return
    }
    const { chats = null } = compared
    compared = { ...found, ...summedUp(planByRecord({ record, here, there })), chats: there.chats ? chats : null }
    if (!there.chats) return
    const source = createSource(asked)
    const sides = { source, record, botsThere: botsAmong(there.items), move: false, scoped: scopedTo(team) }
    const waiting = await carriers.chatsWaiting(sides).catch(() => undefined)
    if (waiting !== undefined) compared = { ...compared, chats: { waiting } }
  }

  /** Of thousands of conversations, each is counted by itself. */
  function publishSoon() {
    comes ??= clock.after(COUNTS_MS, publish)
  }

  function publish(): CloudSendSnapshot {
    comes?.()
    comes = undefined
    const fresh = snapshot()
    try {
      onChange(fresh)
    } catch {
      // Whoever listens can't keep anything from going.
    }
    return fresh
  }

  function snapshot(): CloudSendSnapshot {
    const record = known()
    return snapshotOf(compared, { record, running: running && { ...running }, checking })
  }
}
export type CloudSend = ReturnType<typeof createCloudSend>

const isFree = (record: SendRecord) => !record.all('handedEvents').size && !record.value('release').length

const throwNoCloud = () => {
  throw noCloud()
}
const noCloud = () => new CloudSendError('no_cloud', 'This computer has no My Cloud yet.')
const BOT = itemKey.bot('')
