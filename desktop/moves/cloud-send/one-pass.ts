import * as v from 'valibot'
import { listOf } from '../../cloud/clouds/forms.ts'
import { cleaner } from '../../ground/forms.ts'
import { itemKey, type PlanRow, type SendSummary } from './kinds.ts'
import { oncePerPass } from './once-per-pass.ts'
import { CloudSendError, failureOf, type SendFailure } from './outcome.ts'
import type { Carriers, Pass, SourceBot } from './pass.ts'
import { createRecording } from './recording.ts'
import { noAnswerHere, scopedTo, withQuery } from './source.ts'
import { botsAmong, readSummary } from './summary.ts'

/** What both sides are asked for, to list all that they hold. */
export const summaryRoute = (move: boolean) => (move ? '/api/cloud-send?move=1' : '/api/cloud-send')

type Given = Pick<
  Pass,
  | 'source'
  | 'session'
  | 'record'
  | 'result'
  | 'move'
  | 'ownMove'
  | 'final'
  | 'files'
  | 'computer'
  | 'progress'
  | 't'
  | 'team'
  | 'remembered'
  | 'isBrief'
>

/** One pass over a plan: what its carriers are given, and how each thing that goes is recorded. */
export function createPass({
  carriers,
  here,
  there,
  rows,
  ...given
}: Given & {
  readonly carriers: Pick<Carriers, 'rows'>
  /** Both sides at the start. */
  readonly here: Pick<SendSummary, 'items'>
  readonly there: Pick<SendSummary, 'items'>
  readonly rows: readonly PlanRow[]
}) {
  const { session, record, result, move, team } = given
  const scoped = scopedTo(team)
  const recording = createRecording({
    record,
    here: here.items,
    there: there.items,
    async askFor(key) {
      const { ok, body } = await session.call('GET', withQuery(scoped(summaryRoute(move)), 'item', key))
      return ok ? readSummary(body)?.items : undefined
    },
  })
  const botsThere = botsAmong(there.items)
  const pass: Pass = {
    ...given,
    ...recording.marks,
    made(key) {
      recording.marks.made(key)
      botsThere.add(key.slice(itemKey.bot('').length))
    },
    here: here.items,
    there: there.items,
    planned: new Map(rows.map((row) => [row.key, row])),
    botsThere,
    bots: () => botsHere(pass),
    movedBots: async () =>
      [...(await botsHere(pass)).values()].filter(({ id }) => botsThere.has(id) && here.items.has(itemKey.bot(id))),
    scoped,
  }

  return {
    pass,
    remember: recording.remember,
    /** Takes one row across. */
    async carry(row: PlanRow) {
      const { key, kind, label } = row
      try {
        await carriers.rows[kind](pass, row)
      } catch (error) {
        fail({ key, kind, label }, error, 'It could not be sent.')
      }
      // What can't be recorded now is, at the latest, at the end.
      await recording.recordItem(key).catch(() => {})
    },
    /** Work that keeps nothing else from going when it fails. */
    async step(run: (pass: Pass) => Promise<void>, what: Omit<SendFailure, 'error'>, fallback: string) {
      try {
        await run(pass)
      } catch (error) {
        fail(what, error, fallback)
      }
    },
  }

  function fail(what: Omit<SendFailure, 'error'>, error: unknown, fallback: string) {
    // Nothing else would go either, and none of it is to blame.
    if (error instanceof CloudSendError && error.full) throw error
    result.failed.push(failureOf(what, error, fallback))
  }
}

export const FILES_STEP = [{ key: 'files', kind: 'files', label: 'Files' }, 'The files could not be sent.'] as const

const botList = cleaner(v.object({ bots: listOf(v.looseObject({ id: v.string(), name: v.string() }), 10_000) }))
const botsHere = oncePerPass(async ({ source }) => {
  const read = botList(await source.json('/api/bots?messages=0'))
  if (!read) throw noAnswerHere()
  return new Map<string, SourceBot>(read.bots.map((bot) => [bot.id, bot]))
})
