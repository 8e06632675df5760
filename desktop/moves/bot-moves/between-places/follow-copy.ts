import { sentence } from '../../cloud-send/outcome.ts'
import type { OwnerSession } from '../../cloud-sessions/owner-session.ts'
import { switchOn } from '../../one-home/automations.ts'
import { type BetweenNeeds, betweenPlaces } from './between-places.ts'
import { createGate } from './gate.ts'
import { unreachable } from './move-place.ts'
import type { PlaceMove } from './place-move.ts'

/**
 * A bot went to a server while the account was away whose My Cloud has a copy, and that copy went on by itself. All that
 * it has since goes to the server as well, and a line stays. What can't be done yet fails.
 */
export async function followCopy(
  move: PlaceMove,
  needs: Pick<BetweenNeeds, 'place' | 'records' | 'clock' | 'now' | 'log' | 't'>,
): Promise<void> {
  const { bot, team, to } = move
  const [cloud, server] = [needs.place('cloud'), needs.place(to.key)]
  if (!cloud || server?.environmentId !== to.environmentId) throw unreachable('No answer.')
  const there = await server.open()
  // It may have gone on from there, or have gone there from My Cloud by another computer.
  if (!(await isAlive(there)) || !(await isAlive(await cloud.open()))) return

  const { id, name, key, environmentId } = cloud
  const copy = { ...move, from: { id, name, key, environmentId, savedAs: undefined } }
  const sides = betweenPlaces(copy, {
    ...needs,
    isGone: () => false,
    isAnothers: async () => false,
    absent: async () => [],
    read: () => copy,
    note() {},
    decide: () => true,
    gate: createGate({ clock: needs.clock, cancelled: () => false }),
    onSent() {},
  })
  try {
    const answer = await sides.hold()
    if ('busy' in answer) throw new Error(`${bot.name} is still answering on ${name}.`)
    await sides.carry({ final: true })
    for (const request of answer.held.map(switchOn)) {
      const { ok, own, status, body } = request
        ? await there.call(request.method, request.route, request.body)
        : { ok: true, own: true, status: 200, body: null }
      if (!ok && !(own && status === 404)) throw new Error(sentence(Object(body).error) ?? `status ${status}`)
    }
    await sides.leaveLine()
  } finally {
    await sides.close()
  }

  async function isAlive({ call }: OwnerSession) {
    const { ok, own, status, body } = await call('GET', `/api/bot-moves/${bot.id}`)
    if (own && status === 404) return false
    if (!ok) throw unreachable('No answer.')
    const { movedTo } = Object(body)
    // An earlier try holds it still.
    return !movedTo || (movedTo.state === 'moving' && movedTo.team?.id === team.id)
  }
}
