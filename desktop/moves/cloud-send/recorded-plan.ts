import { EMPTY, type PlanRow, type SendItem, type SendSummary } from './kinds.ts'
import { planSend, type SendPlan, wholeBots } from './plan.ts'
import { settle, settleCameHome } from './recording.ts'
import type { SendRecord } from './send-record.ts'

interface PlanNeeds {
  readonly record: SendRecord
  readonly here: SendSummary
  readonly there: SendSummary
  readonly force?: readonly string[]
  /** A move carries what the person kept here, and settles what both sides hold otherwise. */
  readonly move?: boolean
  /** Of the person's own things: their routines go by who changed them last. */
  readonly ownMove?: boolean
}

/** Plans by what is remembered of the Cloud, and remembers what the plan found out. */
export function planByRecord({ record, here, there, force = [], move, ownMove }: PlanNeeds): SendPlan {
  settleCameHome(record, here.items)
  const off = record.all('off')
  const plan = planSend({
    // Without a place of its own for them, each send would make a saved secret anew.
    here: there.vault ? here.items : without(here.items, 'secret'),
    there: there.items,
    sent: record.all('sent'),
    off: move ? new Map([...off].filter(([, why]) => why === 'removed')) : off,
    unfinished: record.all('unfinished'),
    force: new Set([...force, ...record.all('created').keys()]),
  })
  const rows = move ? plan.rows.map((row) => moving(row, ownMove)) : plan.rows
  record.atOnce(() => {
    for (const [key, pairs] of plan.inStep) settle(record, key, pairs)
    for (const key of plan.back) record.put('off', key, undefined)
    for (const key of plan.removed) {
      record.put('off', key, 'removed')
      record.put('sent', key, undefined)
      record.put('created', key, undefined)
    }
    // What belongs to a bot that goes anew is there no more, either, and goes after it.
    const anew = wholeBots(rows)
    for (const { key, bot = '' } of rows) if (anew.has(bot)) record.put('sent', key, undefined)
    for (const { key, differs = [] } of rows) {
      if (!move || !differs.length) continue
      // The Cloud's own stays, and no check calls it missing.
      const [mine, theirs] = [here.items.get(key)?.parts, there.items.get(key)?.parts]
      const pairs = differs.map((part) => [part, [mine?.get(part) ?? EMPTY, theirs?.get(part) ?? EMPTY]] as const)
      settle(record, key, pairs)
    }
  })
  return { ...plan, rows }
}

const moving = (row: PlanRow, ownMove = false) =>
  row.kind !== 'routine' ? row : ownMove ? mergedRoutine(row) : withRuns(row)

/** Where both changed a routine, both go: its runs by their ids, and of its definitions the later one. */
function mergedRoutine({ differs, parts = [], ...row }: PlanRow): PlanRow {
  if (!differs) return { ...row, ...(parts.length && { parts }) }
  return { ...row, state: 'to-update', parts: [...parts, ...differs], ...(differs.includes('def') && { newer: true }) }
}

/** What a routine did is history, which the Cloud adds to its own. */
function withRuns({ differs = [], parts = [], ...row }: PlanRow): PlanRow {
  const runs = differs.includes('runs') && !differs.includes('def')
  const left = runs ? differs.filter((part) => part !== 'runs') : differs
  const goes = runs ? [...parts, 'runs'] : parts
  return {
    ...row,
    ...(runs && { state: 'to-update' }),
    ...(goes.length && { parts: goes }),
    ...(left.length && { differs: left }),
  }
}

const without = (items: ReadonlyMap<string, SendItem>, kind: SendItem['kind']) =>
  new Map([...items].filter(([, item]) => item.kind !== kind))
