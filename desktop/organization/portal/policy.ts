import * as v from 'valibot'
import { cleaner, text, whole } from '../../ground/forms.ts'

const list = <Entry extends v.GenericSchema>(entry: Entry, most: number) => v.pipe(v.array(entry), v.maxLength(most))
const engine = v.pipe(v.string(), v.regex(/^[A-Za-z][A-Za-z0-9-]{0,63}$/))
const yesOrNo = v.boolean()

/**
 * What the organization allows on this computer. Its server holds the bots to it. A newer portal may say more, which is left
 * out.
 */
const policyForm = v.object({
  /** The portal's own count of its changes. */
  version: whole(0, Number.MAX_SAFE_INTEGER),
  companyModelsOnly: yesOrNo,
  allowedEngines: v.union([v.literal('all'), list(engine, 64)]),
  mcp: v.object({ allowCustom: yesOrNo, allowlist: list(text(200), 100) }),
  computers: v.object({ thisComputer: yesOrNo, localVm: yesOrNo, box: yesOrNo, vps: yesOrNo }),
  /** Whether this computer may be reached from elsewhere. */
  remoteAccess: yesOrNo,
})

/** A malformed one is none at all: half a rule could allow more than the whole. */
export const readPolicy = cleaner(policyForm)

/** As it lies on the disk, with the name of whoever it is from. */
export const savedPolicyForm = v.object({ ...policyForm.entries, organizationName: text(100) })
export type SavedPolicy = v.InferOutput<typeof savedPolicyForm>
