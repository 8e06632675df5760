import type { CloudAnswer } from '../../cloud/sessions/owner-session.ts'
import { readCloudBots } from '../bot-moves/cloud-bots.ts'
import { noAnswerHere } from '../cloud-send/source.ts'
import type { Move } from './move.ts'
import { computerName } from './this-computer.ts'

/**
 * Bots that came from there by themselves each left a line, which takes nothing of them and on which nothing can be
 * switched on. They are expected back before anything goes, and are back at the switch.
 */
export async function turnTheirLines({ needs, journal }: Move, word: 'returning' | 'arrived') {
  const me = await needs.installation()
  // Its server will say so soon. Gone on without, bots would be a line at both ends.
  if (me === null) throw noAnswerHere()
  const session = await needs.session()
  try {
    const id = `computer-${me}`
    const listed = await session.call('GET', '/api/bots?messages=0')
    if (!listed.ok) throw refused(listed)
    const lines = readCloudBots(listed.body).filter(({ movedTo }) => movedTo?.team?.id === id)
    if (!lines.length) return
    const team = { id, name: await computerName(needs.local) }
    // A server of the person's own has other words for it.
    const state = journal.read()?.cloud.name === undefined ? word : `place-${word}`
    for (const bot of lines) {
      const asked = { v: 1, state, team, ...(word === 'arrived' && { on: [] }) }
      const answer = await session.call('POST', `/api/bot-moves/${bot.id}`, asked)
      if (!answer.ok) throw refused(answer)
    }
  } finally {
    await session.close()
  }
}

const refused = ({ status }: CloudAnswer) =>
  Object.assign(new Error('My Cloud did not take the bots back that came from there.'), { status })
