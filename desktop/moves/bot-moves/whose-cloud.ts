import * as v from 'valibot'
import { sameCloud } from '../../cloud/clouds/same-cloud.ts'
import { cleaner, lenient } from '../../ground/forms.ts'

/** Whose bots a move carries, and which My Cloud it has to do with. After another sign-in, it would meet somebody else's. */
const whose = v.object({
  account: v.string(),
  cloud: v.object({ origin: v.string(), id: lenient(v.string()) }),
})
export type WhoseCloud = v.InferOutput<typeof whose>
const readWhose = cleaner(whose)

/** Whether the account in use and its My Cloud, whatever its address is now, are those that the move began with. */
export function isForCloud(
  move: object,
  account: string | undefined,
  cloud: Parameters<typeof sameCloud>[1] | undefined,
): boolean {
  const its = readWhose(move)
  return its !== undefined && cloud !== undefined && its.account === account && sameCloud(its.cloud, cloud)
}
