import type { OwnerSession } from '../../cloud/sessions/owner-session.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import { aboutKind, itemKey, type PlanRow, type SendSummary } from './kinds.ts'
import { createPass, FILES_STEP, summaryRoute } from './one-pass.ts'
import { CloudSendError, type SendResult, unusable } from './outcome.ts'
import type { Carriers, Pass, SendSource, TeamMove } from './pass.ts'
import { waitingRows } from './plan.ts'
import { planByRecord } from './recorded-plan.ts'
import { settleArrived, settleNewBots } from './recording.ts'
import type { SendRecord } from './send-record.ts'
import { scopedTo } from './source.ts'
import { readSummary } from './summary.ts'
import { OUTDATED_FOR_MOVE } from './takes-move.ts'

interface PassNeeds {
  readonly source: SendSource
  readonly session: OwnerSession
  readonly carriers: Carriers
  /** Asked for once it is known which Cloud answers. */
  readonly record: () => SendRecord
  /** What this side holds. */
  readonly here: SendSummary
  readonly result: SendResult
  /** Only these items, and what belongs to them. */
  readonly keys: readonly string[] | null
  readonly force: readonly string[]
  readonly move: boolean
  readonly final: boolean
  /** Only some bots go: what all bots share stays here. */
  readonly some: boolean
  readonly files: boolean
  /** The conversations go, too. */
  readonly whole: boolean
  readonly team?: TeamMove | undefined
  readonly t: NativeText
  /** Fails when the Cloud takes no move, or doesn't answer. */
  readonly meet: (session: OwnerSession) => Promise<void>
  readonly progress: Pass['progress']
  readonly chatsBegin: () => void
}

/**
 * Takes across whatever waits, one thing after another. Answers what the Cloud holds in the end, unless it didn't say.
 * One thing that fails keeps no other from going.
 */
export async function runPass(needs: PassNeeds): Promise<SendSummary | undefined> {
  const { source, session, carriers, here, result, keys, move, final, files, team, t, progress } = needs
  const ownMove = move && !team
  const route = scopedTo(team)(summaryRoute(move))

  const first = await session.call('GET', route)
  if (first.own && first.status === 404) throw outdated(move)
  const there = first.ok ? readSummary(first.body) : undefined
  if (!there) throw unusable(first)
  if (move) await needs.meet(session)

  const record = needs.record()
  const before = { source, session, record, result, files, progress, t }
  const computer = ownMove
    ? await carriers.connections({ ...before, final: final && !needs.some })
    : (team?.label ?? null)
  settleNewBots(record, there.items)
  const { rows } = planByRecord({ record, here, there, force: needs.force, move, ownMove })
  settleArrived(record, rows)
  const going = waitingRows(rows).filter(
    ({ key, kind, bot }) =>
      (!keys || keys.includes(key) || (bot !== undefined && keys.includes(itemKey.bot(bot)))) &&
      // Two places would each answer the same event: it goes when this one has stopped.
      (kind !== 'app-event' || final),
  )

  const { pass, remember, carry, step } = createPass({
    ...before,
    carriers,
    here,
    there,
    rows,
    move,
    ownMove,
    final,
    computer,
    ...(team && { team }),
  })

  const rank = ({ kind }: PlanRow) => aboutKind(kind).rank
  const items = going.filter(({ kind }) => !aboutKind(kind).automation).sort((a, b) => rank(a) - rank(b))
  const automations = going.filter(({ kind }) => move && aboutKind(kind).automation)
  let done = 0
  if (going.length) progress(0, going.length)
  else progress()
  for (const row of items) {
    await carry(row)
    done += 1
    progress(done, going.length)
  }

  if (ownMove) await carriers.memory(pass)
  if (move && files) await step(carriers.files, ...FILES_STEP)

  let closing = readSummary((await session.call('GET', route)).body)
  if (closing) remember(closing.items)
  if (needs.whole && (closing ?? there).chats) {
    needs.chatsBegin()
    await step(carriers.chats, { key: 'chats', kind: 'chats', label: 'Chats' }, 'The chats could not be added.')
  }
  if (!move) return closing

  const settings = { key: 'conversation-settings', kind: 'chats', label: 'Chats' } as const
  await step(carriers.conversationSettings, settings, "The chats' settings could not be added.")
  for (const row of automations) await carry(row)
  // Read before they went, it would tell of each as removed there.
  if (automations.length) closing = readSummary((await session.call('GET', route)).body)
  return closing
}

const outdated = (move: boolean) =>
  new CloudSendError(
    'outdated',
    move
      ? OUTDATED_FOR_MOVE
      : 'My Cloud needs an update before it can receive bots from this computer. It updates by itself; try again later.',
  )
