import { switchOn } from '../one-home/automations.ts'
import { words } from './answers.ts'
import type { HomeMirrorNeeds } from './needs.ts'

/**
 * An account can leave this computer unheard by its Cloud: its saved sign-in was cleared, or the app closed before that
 * Cloud could be reached. Both have the same automations then, and that Cloud goes on with them. Here they are off until
 * it has heard, or the account is back; the bots themselves answer meanwhile.
 */
export function createLeftThere({
  send,
  local,
  state,
  note,
}: Pick<HomeMirrorNeeds, 'send' | 'local' | 'state'> & { readonly note: (line: string) => void }) {
  const there = {
    /** Nothing of what is here goes on there. */
    isNothing: (origin: string) =>
      state.isOn(origin) && !state.unheard().includes(origin) && state.left(origin).length === 0,
    /** That Cloud has ended: whoever is signed in later, all goes on here. */
    async leaveNothing(origin: string) {
      if (!there.isNothing(origin) && (await there.takeBack(origin))) state.noteLeft(origin, { keys: [], off: true })
    },
    /** Leaves them to these Clouds. Answers whether none of them runs here any more. */
    async rest(origins: readonly string[]): Promise<boolean> {
      try {
        for (const origin of origins) {
          const keys = [...new Set([...state.left(origin), ...(await send.sharedWith(origin))])]
          // On disk first: nobody else knows that they were on.
          if (!state.noteLeft(origin, { keys, off: false })) return false
          const { ok } = await local.call('POST', '/api/cloud-send/automations-off', { v: 1, keys })
          if (!ok || !state.noteLeft(origin, { keys, off: true })) return false
          note('My Cloud has not heard that this computer left it, and goes on with the automations of both')
        }
        return true
      } catch (error) {
        note(`the automations here could not be left to My Cloud yet (${words(error)})`)
        return false
      }
    },
    /** Switches them on here again. Answers whether all are. */
    async takeBack(origin: string): Promise<boolean> {
      for (const key of state.left(origin)) {
        const request = switchOn(key)
        const answer = request && (await local.call(request.method, request.route, request.body).catch(() => undefined))
        // One that was deleted stays deleted, and one whose bot has left is that bot's.
        if (request && !answer?.ok && !(answer?.own && [404, 409].includes(answer.status))) return false
      }
      return state.forgetLeft(origin)
    },
  }
  return there
}
export type LeftThere = ReturnType<typeof createLeftThere>
