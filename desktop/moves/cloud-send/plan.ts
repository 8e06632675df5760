import { createHash } from 'node:crypto'
import { aboutKind, EMPTY, itemKey, type PlanRow, type SendItem } from './kinds.ts'
import type { RecordMaps, SentPair } from './send-record.ts'

type Items = ReadonlyMap<string, SendItem>

export interface SendPlan {
  /** One for each item of this side, bots first. */
  readonly rows: readonly PlanRow[]
  /** What only the Cloud has. */
  readonly cloudOnly: readonly Omit<PlanRow, 'state'>[]
  /** Parts that were found in step, by item. */
  readonly inStep: ReadonlyMap<string, ReadonlyMap<string, SentPair>>
  /** Items that went before and that the Cloud has no more. */
  readonly removed: readonly string[]
  /** Items that were removed there once, and that it lists again. */
  readonly back: readonly string[]
}

interface PlanNeeds {
  readonly here: Items
  readonly there: Items
  readonly sent?: ReadonlyMap<string, RecordMaps['sent']>
  readonly off?: ReadonlyMap<string, RecordMaps['off']>
  /** Parts that may have gone or not: they go whatever is there. */
  readonly unfinished?: ReadonlyMap<string, RecordMaps['unfinished']>
  /** Items of which this side's parts go where both changed. */
  readonly force?: ReadonlySet<string>
}

const NONE = new Map<string, never>()

/** Decides part by part what goes: what changed here since it last went, unless the Cloud changed it as well. */
export function planSend({
  here,
  there,
  sent = NONE,
  off = NONE,
  unfinished = NONE,
  force = new Set(),
}: PlanNeeds): SendPlan {
  const rows = new Map<string, PlanRow>()
  const inStep = new Map<string, Map<string, SentPair>>()
  const removed: string[] = []
  const back: string[] = []

  const items = [...here.values()]
  for (const item of [...items.filter(({ kind }) => kind === 'bot'), ...items.filter(({ kind }) => kind !== 'bot')]) {
    rows.set(item.key, { ...namesOf(item), ...withId(item), ...decide(item) })
  }
  const cloudOnly = [...there.values()].filter(({ key }) => !here.has(key)).map(namesOf)
  return { rows: [...rows.values()], cloudOnly, inStep, removed, back }

  function decide(item: SendItem): Pick<PlanRow, 'state' | 'parts' | 'differs'> {
    const { key } = item
    const theirs = there.get(key)
    const bot = item.bot === undefined ? undefined : rows.get(itemKey.bot(item.bot))?.state
    const listedAgain = off.get(key) === 'removed' && theirs !== undefined
    if (listedAgain) back.push(key)
    const why = listedAgain ? undefined : off.get(key)
    if (why === 'removed' || bot === 'removed') return { state: 'removed' }
    if (why || bot === 'off') return { state: 'off' }
    if (theirs) return compare(item, theirs)
    // The send itself takes a skill away to replace it.
    const ownDoing = item.kind === 'skill' && unfinished.has(key)
    if (!sent.has(key) || bot === 'only-here' || ownDoing) return { state: 'only-here' }
    removed.push(key)
    return { state: 'removed' }
  }

  function compare({ key, kind, parts }: SendItem, theirs: SendItem): Pick<PlanRow, 'state' | 'parts' | 'differs'> {
    const { byContent } = aboutKind(kind)
    const mayLack = new Set(unfinished.get(key))
    const goes: string[] = []
    const differs: string[] = []
    for (const [part, mine] of parts) {
      const other = theirs.parts.get(part) ?? EMPTY
      const last = sent.get(key)?.get(part)
      const settle = () => {
        if (last?.[0] === mine && last[1] === other) return
        const pairs = inStep.get(key) ?? new Map<string, SentPair>()
        inStep.set(key, pairs.set(part, [mine, other]))
      }
      if (mayLack.has(part) && !(byContent && mine === other)) goes.push(part)
      else if (mine === other) settle()
      else if (theirs.returning) goes.push(part)
      else if (!last && !byContent && other !== EMPTY) settle()
      else if (last?.[0] === mine) continue
      else if (last?.[1] === other || other === EMPTY || force.has(key)) goes.push(part)
      else differs.push(part)
    }
    return {
      state: goes.length ? 'to-update' : differs.length ? 'differs' : 'on-both',
      ...(goes.length && { parts: goes }),
      ...(differs.length && { differs }),
    }
  }
}

/** The bots of which nothing is there yet. */
export const wholeBots = (rows: readonly PlanRow[]): ReadonlySet<string> =>
  new Set(rows.flatMap(({ kind, state, id }) => (kind === 'bot' && state === 'only-here' && id) || []))

/** The rows that a send carries. What belongs to a bot that goes whole goes with it, or after it. */
export function waitingRows(rows: readonly PlanRow[]): readonly PlanRow[] {
  const whole = wholeBots(rows)
  return rows.filter(
    ({ state, bot }) => (state === 'only-here' || state === 'to-update') && !(bot !== undefined && whole.has(bot)),
  )
}

/** Names one set of waiting rows, without telling what they are. */
export function differenceSignature(rows: readonly PlanRow[]): string {
  const lines = waitingRows(rows).map(({ key, state, parts = [] }) => `${key}#${state}#${parts.join(',')}`)
  return lines.length ? createHash('sha256').update(lines.sort().join('\n')).digest('hex').slice(0, 32) : ''
}

const namesOf = ({ key, kind, label, detail, bot }: SendItem) => ({
  key,
  kind,
  label,
  ...(detail && { detail }),
  ...(bot !== undefined && { bot }),
})
const withId = ({ id }: SendItem) => (id ? { id } : {})
