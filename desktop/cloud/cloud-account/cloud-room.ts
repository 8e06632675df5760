import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { whole } from '../clouds/forms.ts'
import type { AccountCore } from './account-core.ts'
import { NOT_THERE, type Refusal, refusalOf } from './refusals.ts'

const diskForm = v.pipe(
  v.object({ gb: whole(1, Number.MAX_SAFE_INTEGER), maxGb: whole(1, Number.MAX_SAFE_INTEGER) }),
  v.check(({ gb, maxGb }) => maxGb >= gb),
)
type CloudDisk =
  | { readonly supported: false }
  /** More than the plan allows. */
  | { readonly supported: true; readonly refused: true }
  | { readonly supported: true; readonly disk: v.InferOutput<typeof diskForm> }
const diskRefusals: readonly Refusal<CloudDisk>[] = [
  { ...NOT_THERE, means: { supported: false } },
  { status: [409, 422], fromAnybody: true, means: { supported: true, refused: true } },
]

/** More room for My Cloud. */
export function createCloudRoom(core: AccountCore, refresh: () => Promise<unknown>) {
  return {
    /** "Not now" to a bigger plan for a Cloud that is short on room. */
    async roomNotNow(id: unknown): Promise<boolean> {
      const held = core.connected()
      if (!held) return false
      const body = { ...(typeof id === 'string' && { id }), answer: 'not_now' }
      try {
        await core.post(held, 'room', body)
      } catch {
        return false
      }
      await refresh()
      return true
    },
    /** Gives My Cloud its plan's bigger size at once, not when it is next idle. */
    async restartNow(): Promise<'restarting' | 'current' | 'failed'> {
      const held = core.connected()
      const answer = held && (await core.post(held, 'resize-now', {}, { timeoutMs: 30_000 }).catch(() => undefined))
      const { state } = Object(answer)
      return state === 'restarting' || state === 'current' ? state : 'failed'
    },
    async growDisk(sizeGb: number): Promise<CloudDisk> {
      const held = core.connected()
      if (!held) throw new Error('My Cloud is not ready yet.')
      if (!v.is(whole(1, 10_000), sizeGb)) throw new Error('Invalid Cloud disk size.')
      let answer: unknown
      try {
        answer = await core.post(held, 'disk', { sizeGb })
      } catch (failure) {
        const refusal = refusalOf(failure, diskRefusals)
        if (refusal) return refusal.means
        throw failure
      }
      const disk = cleaner(diskForm)(Object(answer).disk)
      if (!disk) throw new Error('Invalid Cloud disk response.')
      return { supported: true, disk }
    },
  }
}
