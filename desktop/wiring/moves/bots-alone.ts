import { reasonOf } from '../../ground/steps.ts'
import { moveFile } from '../../moves/one-home/move-file.ts'
import { copiedHere, isUnshared, sharedNote } from './folder-notes.ts'
import type { MovesNeeds, openMoves } from './open-moves.ts'

type Mirror = Pick<ReturnType<typeof openMoves>['mirror'], 'areStrangers' | 'partFromStranger' | 'knowsOther'>

/** Bots whose folder came to this computer without the app's own files, or from somebody else. */
export function wireBotsAlone({
  path,
  account,
  switching,
  localServer,
  defaultDir,
  log,
}: Pick<MovesNeeds, 'path' | 'account' | 'switching' | 'localServer' | 'defaultDir' | 'log'>) {
  const file = moveFile({ path: path('bots-alone.json'), log })
  let isServerReady = false

  /** Some of what they do by themselves is off until its account is here. */
  function wereOn(): boolean {
    try {
      return Object(file.read()).keys?.length > 0
    } catch {
      // Whoever needs to know it reads it again, and says why that fails.
      return true
    }
  }

  async function open() {
    const { createAlone } = await import('../../moves/home-mirror/bots-alone.ts')
    return createAlone({ request: switching.clean.realCopy(localServer.request), file, folder: sharedNote(defaultDir) })
  }

  /** Answers whether none of them waits any more. */
  async function goOn(): Promise<boolean> {
    if (!isServerReady) return false
    const waited = await open()
      .then((alone) => alone.goOn())
      .catch(() => undefined)
    if (waited) log('one home: the bots here waited for a Cloud that nobody here knows, and go on alone')
    return waited !== undefined
  }

  return {
    /** Nobody is signed in. That they don't wait is found out once for each folder. */
    async look() {
      if (!isUnshared(defaultDir) || copiedHere(defaultDir)) await goOn()
    },
    /** Somebody is. Answers whether the moves may go on: first, what a stranger's Cloud may run as well is off here. */
    async settle(mirror: Mirror): Promise<boolean> {
      if (mirror.areStrangers()) {
        if (!(await goOn())) return false
        mirror.partFromStranger()
      } else if (wereOn() && !mirror.knowsOther()) {
        // Not where somebody else has shared them since: they aren't shared again by themselves, and it would run twice.
        await open()
          .then((alone) => alone.end(account.client()?.state().account?.id))
          .catch((error) => log(`one home: ${reasonOf(error)}`))
      }
      return true
    },
    /** This computer's server has to hear something. */
    isOwed: (moves: { readonly mirror: Mirror } | undefined) => moves?.mirror.areStrangers() === true || wereOn(),
    serverReady() {
      isServerReady = true
      // Whoever copies the folder before anybody signs in has two computers by one id, too.
      copiedHere(defaultDir)
    },
  }
}
