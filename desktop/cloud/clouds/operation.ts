import * as v from 'valibot'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import { moment, onlyTrue } from './forms.ts'

/** Something that the hosted service does to a Cloud and that keeps it down meanwhile, such as an update. For display. */
export const operationForm = v.pipe(
  v.object({
    /** Known are update, rollback, resize, move, disk, restore and start; newer ones are kept as they come. */
    kind: v.pipe(v.string(), v.regex(/^[a-z][a-z-]{0,23}$/)),
    since: moment,
    /** Its own deadline. */
    until: moment,
    /** When it usually ends. */
    expectedAt: lenient(moment),
    /** The whole Cloud is backed up first, which takes longer. */
    backup: lenient(onlyTrue),
    /** A resize to a bigger size. */
    bigger: lenient(onlyTrue),
  }),
  v.transform(withoutMissing),
)
export type CloudOperation = v.InferOutput<typeof operationForm>
export const parseCloudOperation = cleaner(operationForm)

/** How often the session is read while an operation has a Cloud down. */
export const OPERATION_REFRESH_MS = 15_000

interface MayOperate {
  readonly operation?: CloudOperation | undefined
}
export const anyOperation = (machine: MayOperate | undefined, clouds: readonly MayOperate[] = []): boolean =>
  [machine, ...clouds].some((cloud) => cloud?.operation !== undefined)
