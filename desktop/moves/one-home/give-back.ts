import { isWithin } from '../../ground/clock.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { MoveCheck } from '../cloud-send/check/check.ts'
import { itemKey } from '../cloud-send/kinds.ts'
import { movedBots } from './final-and-check.ts'
import { goOnThere, manifestThere, runsThere } from './go-on-there.ts'
import { hasForgotten, isKnownThere, isNewFolder } from './known-there.ts'
import type { Move } from './move.ts'
import { leaveTheirCloud } from './went-on.ts'
import { type NotCarried, whatStayed } from './what-stayed.ts'

const DAY = 24 * 3_600_000

/**
 * A Cloud that was put back to an earlier day lacks what came after it, and only the copy that stayed here has that: it goes
 * there again. Nobody takes single words out of a conversation, and a conversation that the person deleted is refused, so
 * that a Cloud which takes any has lost them. Of all others, bots and people have changed the rest themselves. Answers what
 * can't go.
 */
export async function giveBack(move: Move): Promise<NotCarried[]> {
  const { needs, journal, log, t } = move
  // Put back to the minutes of the move, it may lack nothing but automations.
  const isSure = (await lacksAllBots(move)) || (await hasForgotten(move))
  const check = () => needs.send.check({ secrets: false, stopped: () => move.closed })
  const before = await check()
  const short = new Set(chatsLacked(before))
  const known = journal.read()?.lacked
  if (!short.size && !known && !isSure) return []
  // Noted first: after one pass it counts as removed by the person, also if the app ends before the next.
  const lacked = known ?? { items: before.gaps.items.map(({ key }) => key), chats: [...short] }
  if (!known) journal.change({ lacked })
  const { result } = await needs.send.move({ final: true, files: false })
  const hadLost =
    lacked.lost ||
    isSure ||
    Boolean(result.chats?.messages) ||
    // An earlier try was broken off after it had taken them.
    (await hasSome(move, new Set(lacked.chats).difference(short)))
  if (hadLost) {
    log('one home: My Cloud had lost some of what moved there, which goes again')
    if (!lacked.lost) journal.change({ lacked: { lost: true, items: lacked.items, chats: [] }, switched: undefined })
    for (const key of lacked.items) needs.send.setItem(key, true)
    await needs.send.move({ final: true })
    // One pass takes no automation of a bot that it makes.
    if (lacked.items.some((key) => key.startsWith(itemKey.bot(''))))
      await needs.send.move({ final: true, files: false })
    // The rest may have to be tried again, and until then the person may delete some of it there.
    journal.change({ lacked: { lost: true, items: [], chats: [] } })
    await goOnThere(move)
    await leaveTheirCloud(move)
  }
  journal.change({ lacked: undefined })
  const after = await check()
  return hadLost || chatsLacked(after).length ? whatStayed(after, t) : []
}

/** None of those here is there, though they moved. */
const lacksAllBots = async (move: Move) => (await movedBots(move)) === 'lost' && !(await isNewFolder(move))

/** Conversations that My Cloud doesn't have, or not whole. */
const chatsLacked = ({ gaps, chats }: MoveCheck) => [
  ...gaps.conversations,
  ...chats.flatMap(({ threadId, missing }) => (missing > 0 ? threadId : [])),
]

const hasSome = async (move: Move, threads: ReadonlySet<string>) =>
  threads.size > 0 && (await manifestThere(move)).conversations.some(({ threadId }) => threads.has(threadId))

/** Looks at each start, and once a day from then on, whether My Cloud was put back to an earlier day. */
export async function lookForLoss(move: Move): Promise<void> {
  const { journal, clock, log, onceAnHour } = move
  const isSeen = isWithin(DAY, move.lookedForLossAt, clock.now())
  if (isSeen || move.needs.asleep?.() || !onceAnHour.may('look for loss')) return
  try {
    await leaveTheirCloud(move)
    const { forgot, lacked } = journal.read() ?? {}
    const isNew = await isNewFolder(move)
    if (!forgot && (lacked || isNew || (await isUnknownThere(move)))) {
      await giveBack(move)
      // The person may have switched some off there, but hardly all of them.
      if (!isNew && !(await runsThere(move))) {
        journal.change({ switched: undefined })
        await goOnThere(move)
      }
    }
    move.lookedForLossAt = clock.now()
  } catch (error) {
    log(`one home: whether My Cloud lost anything is seen later (${reasonOf(error)})`)
    onceAnHour.failed('look for loss')
  }
}

/** One that names no computers says nothing. A server of the person's own hears of none. */
const isUnknownThere = async (move: Move): Promise<boolean> =>
  (await move.needs.me()) ? (await isKnownThere(move)) === false : (await movedBots(move)) === 'lost'
