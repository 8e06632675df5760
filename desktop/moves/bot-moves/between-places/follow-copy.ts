import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { sentence } from '../../cloud-send/outcome.ts'
import { switchOn } from '../../one-home/automations.ts'
import { type BotSendNeeds, createBotSend } from './bot-send.ts'
import { createBothEnds, type End, refused } from './both-ends.ts'
import { type MovePlace, unreachable } from './move-place.ts'
import type { PlaceMove } from './place-move.ts'

/**
 * A bot went to a server while a My Cloud went its own way with a copy: the account was away, or the person had chosen
 * other bots for that Cloud. All that the copy has since goes to the server as well, and a line stays. What can't be done
 * yet fails.
 */
export async function followCopy(
  move: PlaceMove,
  {
    cloud,
    server,
    ...needs
  }: Omit<BotSendNeeds, 'session' | 'onSent'> & { readonly [one in 'cloud' | 'server']: MovePlace | undefined },
): Promise<void> {
  const { bot, team } = move
  if (!cloud || !server) throw unreachable('No answer.')
  const there = await server.open()
  // It may have gone on from there, or have gone there from My Cloud by another computer.
  if (!(await isAlive(there))) return
  const atCloud = await cloud.open()
  if (!(await isAlive(atCloud))) return

  const { id, name, key, environmentId } = cloud
  const copy = { ...move, from: { id, name, key, environmentId, savedAs: undefined } }
  const session = async (end: End) => (end === 'from' ? atCloud : there)
  const ends = createBothEnds(copy, { session })
  const answer = await ends.write('hold')
  if (answer.busy !== undefined) throw new Error(`${bot.name} is still answering on ${name}.`)
  if (!answer.ok || !answer.movedTo) throw refused(answer)
  const { result } = await createBotSend(copy, { session, ...needs }).pass({ final: true })
  // Nobody asks the copy again once it is a line.
  const left = result.failed.find(({ final }) => !final)
  if (left) throw new Error(left.error)
  if (result.chats?.waits) throw new Error(`${bot.name} is still answering on ${server.name}.`)
  for (const { method, route, body: on } of (answer.movedTo.held ?? []).flatMap((key) => switchOn(key) ?? [])) {
    const { ok, own, status, body } = await there.call(method, route, on)
    if (!ok && !(own && status === 404)) throw new Error(sentence(Object(body).error) ?? `status ${status}`)
  }
  await ends.complete('line')

  async function isAlive({ call }: OwnerSession) {
    const { ok, own, status, body } = await call('GET', `/api/bot-moves/${bot.id}`)
    if (own && status === 404) return false
    if (!ok) throw unreachable('No answer.')
    const { movedTo } = Object(body)
    // An earlier try holds it still.
    return !movedTo || (movedTo.state === 'moving' && movedTo.team?.id === team.id)
  }
}
