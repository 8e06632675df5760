import type { MoveCheck } from '../cloud-send/check/check.ts'
import { switchOn } from './automations.ts'
import { movedBots } from './final-and-check.ts'
import type { Move } from './move.ts'
import { type NotCarried, whatStayed } from './what-stayed.ts'

/**
 * A Cloud that was put back to an earlier day lacks what came after it, and only the copy that stayed here has that: it goes
 * there again. Nobody takes single words out of a conversation, and a conversation that the person deleted is refused, so
 * that a Cloud which takes any has lost them. Of all others, bots and people have changed the rest themselves. Answers what
 * can't go.
 */
export async function giveBack(move: Move): Promise<NotCarried[]> {
  const { needs, log, t } = move
  const isEmptied = (await movedBots(move)) === 'lost'
  const check = () => needs.send.check({ secrets: false, stopped: () => move.closed })
  const before = await check()
  if (!lacksChats(before)) return []
  const { result } = await needs.send.move({ final: true, files: false })
  const hadLost = isEmptied || Boolean(result.chats?.messages)
  if (hadLost) {
    log('one home: My Cloud had lost some of what moved there, which goes again')
    const lost = before.gaps.items.map(({ key }) => key)
    // They count as removed by the person.
    for (const key of lost) needs.send.setItem(key, true)
    await needs.send.move({ final: true })
    await switchOnAgain(move, lost)
  }
  const after = await check()
  return hadLost || lacksChats(after) ? whatStayed(after, t) : []
}

const lacksChats = ({ gaps, chats }: MoveCheck) =>
  gaps.conversations.length > 0 || chats.some(({ missing }) => missing > 0)

async function switchOnAgain({ needs }: Move, keys: readonly string[]) {
  const switches = needs.send.switches()
  const requests = keys.flatMap((key) => (switches.get(key) && switchOn(key)) || [])
  if (!requests.length) return
  const session = await needs.session()
  try {
    for (const { method, route, body } of requests) await session.call(method, route, body)
  } finally {
    await session.close()
  }
}
