import { sameCloud } from '../../../cloud/clouds/same-cloud.ts'
import { MANIFEST_WITHOUT_FILES, readManifest } from '../../cloud-send/check/manifest.ts'
import { noAnswerHere } from '../../cloud-send/source.ts'
import { automationsOn } from '../automations.ts'
import type { Look, Move } from '../move.ts'
import { askThere } from './rest.ts'
import { forgetWritten } from './written-here.ts'

/**
 * The Cloud that had ended was paid for before it was deleted, and goes on as it was. What bots do by themselves here stops
 * there, or both would do it. What never came home from there stays there, and the next move adds what is here to it.
 */
export async function homeLives(move: Move, { cloud }: Look) {
  const { needs, journal, keep, log } = move
  const now = journal.read()
  const hadEnded = now?.phase === 'home-again' || (now?.phase === 'back' && now.endedAt !== undefined && !now.lives)
  if (!hadEnded || !cloud?.ready || cloud.ended || !sameCloud(now.cloud, cloud) || !needs.ownCopy()) return
  // The service was wrong for a while. They live there as before, and nothing of it is to follow what is off here.
  if (now.gone && now.cloud.id === cloud.id && keep.auto()) keep.turn(false)
  // Whoever shares the bots with it takes turns with it.
  if (!keep.on()) {
    const here = await readManifest(await needs.local.json(MANIFEST_WITHOUT_FILES))
    if (!here) throw noAnswerHere()
    const keys = [...automationsOn(here)].flatMap(([key, on]) => (on ? key : []))
    const { ok, own, status } = await askThere(move, 'POST', '/api/cloud-send/automations-off', { v: 1, keys })
    if (!ok && !(own && status === 404)) throw new Error('My Cloud goes on, and did not stop what runs here')
  }
  log('one home: the Cloud that had ended goes on')
  if (now.phase === 'home-again') forgetWritten(move)
  journal.change({ phase: 'back', lives: true, retryAt: undefined })
}
