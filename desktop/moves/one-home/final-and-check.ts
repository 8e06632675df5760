import type { MoveCheck } from '../cloud-send/check/check.ts'
import { MANIFEST_WITHOUT_FILES, type MoveManifest, readManifest } from '../cloud-send/check/manifest.ts'
import { itemKey } from '../cloud-send/kinds.ts'
import { arrivedCounts } from './arrived.ts'
import { MoveError, refuseWithoutFiles } from './failure.ts'
import type { OneHomeJournal } from './journal.ts'
import { gapKey, gapSummary, gapsForLog } from './missing.ts'
import type { Move } from './move.ts'
import { notCarried } from './move-line.ts'
import { turnTheirLines } from './their-lines.ts'
import { type NotCarried, whatStayed } from './what-stayed.ts'

const PASSES_MAX = 3

/** The last changes go. */
export async function final(move: Move): Promise<boolean> {
  const { needs, journal } = move
  // It is this computer's turn since the freeze. After a restart it has to say so again, and waits for no answer.
  void needs.lease?.take().catch(() => {})
  try {
    await turnTheirLines(move, 'returning')
    refuseWithoutFiles(await needs.send.move({ final: true }))
  } catch (error) {
    return move.failed(error)
  }
  journal.change({ phase: 'check', passes: 1 })
  return true
}

/** What arrived is compared with what is here, and what is missing goes again. */
export async function check(move: Move, before: OneHomeJournal): Promise<boolean> {
  const { journal, clock } = move
  try {
    const stuck = await sendUntilWhole(move, before)
    const both = await bothManifests(move)
    if (both) refuseEmptied(move, both)
    const counts = both && arrivedCounts(both.here, both.there)
    journal.change({ phase: 'switch', checkedAt: clock.now(), counts, stuck, lives: undefined })
    return true
  } catch (error) {
    return move.failed(error)
  }
}

/** Answers what can't go, once sending it again is no use. */
async function sendUntilWhole(move: Move, before: OneHomeJournal): Promise<NotCarried[] | undefined> {
  const { needs, journal, keep, log } = move
  let passes = before.passes ?? 1
  let first: string | undefined
  for (;;) {
    const report = await needs.send.check({ stopped: () => move.closed || keep.on() })
    // A check only sees what has a name on both sides: an app's sign-in that didn't go is missing all the same.
    const unseen = report.ok ? notCarried(needs.send.snapshot(), { only: 'passing' }) : []
    if (report.ok && unseen.length === 0) return undefined
    if (!report.ok) log(`one home: the check found ${gapsForLog(report)} missing`)
    first ??= gapKey(report)
    if (passes >= PASSES_MAX) return report.ok ? unseen : goOnWithout(move, { report, before, first })
    refuseWithoutFiles(await needs.send.move({ final: true }))
    passes += 1
    journal.change({ passes })
  }
}

/** Only what has a name, and what two tries in a row left as it was. */
function goOnWithout(
  { log, t }: Move,
  { report, before, first }: { report: MoveCheck; before: OneHomeJournal; first: string },
): NotCarried[] {
  const key = gapKey(report)
  const stuck = key === first && endedTheSameWay(before, key) ? whatStayed(report, t) : []
  const gaps = gapSummary(report)
  if (stuck.length === 0) throw new MoveError(t('native.cloud.incomplete'), { code: 'incomplete', gapKey: key, gaps })
  log(`one home: moving on without what never arrived (${gaps})`)
  return stuck
}

/** Earlier versions kept no key of what was missing. */
const endedTheSameWay = ({ failure, gapKey }: OneHomeJournal, key: string) =>
  failure?.code === 'incomplete' && (gapKey === undefined || gapKey === key)

type Both = { readonly here: MoveManifest; readonly there: MoveManifest }

/** Nothing when either can't be read: then the person sees no counts. */
async function bothManifests({ needs }: Pick<Move, 'needs'>): Promise<Both | undefined> {
  try {
    const here = await readManifest(await needs.local.json(MANIFEST_WITHOUT_FILES))
    const session = await needs.session()
    const answer = await session.call('GET', MANIFEST_WITHOUT_FILES).finally(() => session.close())
    const there = answer.ok ? await readManifest(answer.body) : undefined
    return here && there && { here, there }
  } catch {
    return undefined
  }
}

/**
 * What My Cloud lost between two passes counts as removed there by the person, also when it lost everything. The only
 * copy of the bots would then be the one that is deleted here some day. With the next try, they go as new.
 */
function refuseEmptied({ needs, t }: Move, both: Both) {
  if (botsOf(both) !== 'lost') return
  const mine = botsIn(both.here)
  for (const key of mine) needs.send.setItem(key, true)
  const gaps = `${mine.size} items`
  throw new MoveError(t('native.cloud.incomplete'), { code: 'incomplete', gaps })
}

const botsIn = ({ items }: MoveManifest) => new Set(items.flatMap(({ kind, key }) => (kind === 'bot' ? key : [])))

/** The person may have deleted some there, but never all of them. */
function botsOf({ here, there }: Both, wentOn: readonly string[] = []): 'there' | 'missing' | 'lost' {
  const [mine, held] = [botsIn(here), botsIn(there)]
  if (mine.isSubsetOf(held.union(new Set(wentOn.map(itemKey.bot))))) return 'there'
  return mine.isDisjointFrom(held) ? 'lost' : 'missing'
}

/** What My Cloud has, by its own word of now, of the bots that moved there and haven't gone on into teams. */
export async function movedBots(move: Pick<Move, 'needs' | 'journal'>) {
  const both = await bothManifests(move)
  return both && botsOf(both, move.journal.read()?.wentOn)
}
