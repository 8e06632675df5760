import { englishText, type NativeText } from '../../ground/words/native-text.ts'
import { sentence } from '../cloud-send/outcome.ts'
import type { CloudSendSnapshot } from '../cloud-send/snapshot.ts'
import { type OneHomeJournal, waitLeft } from './journal.ts'
import type { Move } from './move.ts'
import { aboutPhase } from './phases.ts'
import type { NotCarried } from './what-stayed.ts'

/** A move that fails for as long says so. */
const FAILING_MS = 86_400_000
const NAMED_MAX = 5

type Facts = Pick<Move, 'heldBy' | 'queuedFor'> & {
  readonly snapshot: CloudSendSnapshot
  readonly now: number
  readonly t?: NativeText
}

/** What both pages say of the move; nothing when there is nothing to say. */
export function lineOf(journal: OneHomeJournal | null, facts: Facts): object | null {
  if (!journal || journal.paused || (journal.told && journal.phase !== 'keeping')) return null
  const place = journal.cloud.name
  return place === undefined ? said(journal, facts) : { ...ofServer(said(journal, facts), place), place }
}

/** A send calls wherever it goes My Cloud. The person knows their server by its name. */
const ofServer = (line: object, name: string): object =>
  JSON.parse(
    JSON.stringify(line, (key, said) =>
      key === 'error' && typeof said === 'string' ? said.replaceAll('My Cloud', name) : said,
    ),
  )

function said(journal: OneHomeJournal, facts: Facts): object {
  const { phase, lost, elsewhere, kept, gone, sole, behind, updating, restoreId } = journal
  switch (phase) {
    case 'done': {
      const { doneAt: at, counts, phone = false, held = [], left, stayed } = journal
      return { phase, ...given({ at, counts }), phone, held, ...given({ left, stayed }) }
    }
    case 'keeping':
      return { phase, ...given({ updating }) }
    case 'home-again':
      return { phase, ...given({ lost, elsewhere, kept, gone: gone && true }) }
    case 'back':
      return {
        phase,
        ...given({ lost, elsewhere, kept, gone: gone && true, sole: kept && sole }),
        // What they did there has come as well.
        ...(gone && restoreId !== undefined && { restored: true }),
        ...(behind?.stuck && { behind: true, ...given({ later: behind.capped }) }),
      }
    default:
      return onTheWay(journal, facts)
  }
}

function onTheWay(journal: OneHomeJournal, { snapshot, heldBy, queuedFor, now, t }: Facts): object {
  const { phase, updating, failingSince, failure, error, errorKey, errorParams } = journal
  const { running, checking } = snapshot
  if (phase === 'copy' && updating && !running) return { phase, updating }

  // Asking a busy computer again and again is still waiting for it.
  const shown = phase === 'freeze' && heldBy ? 'wait' : aboutPhase(phase).shows
  const items = notCarried(snapshot, { t })
  const isFailing = failingSince !== undefined && (failure?.code === 'incomplete' || now - failingSince >= FAILING_MS)
  const left = waitLeft(journal, now)
  const askedAgain =
    phase === 'check'
      ? checking?.until
      : phase === 'copy' && ['unanswered', 'rate_limited'].includes(failure?.code ?? '') && left > 0 && now + left
  return {
    phase: shown,
    ...(phase === 'copy' && running?.phase === 'chats' && running.progress && { chats: running.progress }),
    ...(shown === 'wait' &&
      heldBy && { waitingFor: heldBy.name, ...(heldBy.what !== undefined && { waitingWhat: heldBy.what }) }),
    ...(phase === 'check' && checking && { checking: withoutUntil(checking) }),
    ...(isFailing
      ? {
          failing: {
            error: error ?? null,
            ...(error !== undefined && errorKey !== undefined && { errorKey, errorParams }),
            ...(items.length > 0 && { items }),
          },
        }
      : askedAgain && { slow: { until: askedAgain } }),
    ...((shown === 'copy' || shown === 'wait') && queuedFor !== null && { queued: { name: queuedFor } }),
  }
}

/** Flags and facts that there are: what isn't set is left out. */
const given = (facts: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined))

const withoutUntil = ({ until: _, ...step }: NonNullable<CloudSendSnapshot['checking']>) => step

/** What the last whole pass could not take along: for good, or only this time. */
export const notCarried = (
  { whole }: CloudSendSnapshot,
  { only, t = englishText.t }: { readonly only?: 'final' | 'passing'; readonly t?: NativeText | undefined } = {},
): NotCarried[] =>
  (whole?.result.failed ?? [])
    .filter(({ final }) => only === undefined || (only === 'final') === (final === true))
    .slice(0, NAMED_MAX)
    .map(({ label, error }) => ({ label, error: sentence(error) ?? t('native.home.itemDidNotMove') }))
