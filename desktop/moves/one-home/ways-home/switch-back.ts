import type { CloudAnswer } from '../../../cloud/sessions/owner-session.ts'
import { readCloudBots } from '../../bot-moves/cloud-bots.ts'
import { copyAt } from '../../bot-moves/shared-bot.ts'
import { switchOn } from '../automations.ts'
import type { OneHomeJournal } from '../journal.ts'
import type { Move } from '../move.ts'
import { addWritten, writtenSwitches } from './written-here.ts'

const MINUTE = 60_000

/** With a backup in place, what was on at the Cloud goes on here. Answers whether the look ends with it. */
export async function switchBack(move: Move): Promise<boolean> {
  const { needs, journal, later } = move
  const ours = writtenSwitches(move)
  if (Object.keys(ours).length) journal.change({ switchBack: { ...journal.read()?.switchBack, ...ours } })
  const { kept = false, webhooks = [], ...before } = journal.read() as OneHomeJournal
  if (!kept) await freeHeld(move)
  const left = Object.entries(before.switchBack ?? {})
  const isBack = (await addWritten(move)) && (await switchAllOn(move, left)) && (await stopThere(move, before))
  if (!isBack) {
    journal.change({ switchBack: Object.fromEntries(left) })
    later(MINUTE)
    return true
  }
  await needs.local.call('POST', '/api/cloud-send/home', { v: 1, ...(kept && { webhooks }) }).catch(() => {})
  if (kept) await needs.settled?.().catch(() => {})
  journal.change({ switchBack: undefined, webhooks: undefined, stopThere: undefined })
  return !kept
}

/** The Cloud ended while it held them for a team, whichever computer was taking them there, and so they came home. */
async function freeHeld({ needs }: Move) {
  for (const { id, name, movedTo } of readCloudBots(await needs.local.json('/api/bots?messages=0'))) {
    const { team, state, back } = movedTo ?? {}
    // On its way to another place of the person's it is held for half an hour at most.
    if (!team || state !== 'moving' || back || /^(computer|place)-/.test(team.id) || needs.goesOn?.(id)) continue
    await copyAt(needs.local, { bot: { id, name }, team }).letGo()
  }
}

/** Takes each out of the list once it is done. */
async function switchAllOn({ needs }: Move, left: [key: string, on?: boolean][]): Promise<boolean> {
  for (const [key, on] of left.slice()) {
    const request = on && switchOn(key)
    if (request) {
      const answer = await needs.local.call(request.method, request.route, request.body).catch(() => undefined)
      if (!answer?.ok && !isDeleted(answer)) return false
    }
    left.shift()
  }
  return true
}
const isDeleted = (answer?: CloudAnswer) => answer?.own === true && answer.status === 404

/** Only now that they are on here: they are never off on both sides. */
async function stopThere({ needs }: Move, { stopThere: keys = [] }: Pick<OneHomeJournal, 'stopThere'>) {
  if (keys.length === 0) return true
  try {
    const session = await needs.session()
    const { ok } = await session.call('POST', '/api/cloud-send/automations-off', { v: 1, keys })
    await session.close()
    return ok
  } catch {
    return false
  }
}
