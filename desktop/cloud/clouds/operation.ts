import * as v from 'valibot'
import { type Clock, dayClock } from '../../ground/clock.ts'
import { lenient, withoutMissing } from '../../ground/forms.ts'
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

/** How often the session is read while an operation has a Cloud down. */
export const OPERATION_REFRESH_MS = 15_000
/** How long past its own deadline a screen that shows an operation stays up. */
const GRACE_MS = 900_000

interface MayOperate {
  readonly origin?: string | null | undefined
  readonly status?: string
  readonly operation?: CloudOperation | undefined
}
export const anyOperation = (machine: MayOperate | undefined, clouds: readonly MayOperate[] = []): boolean =>
  [machine, ...clouds].some((cloud) => cloud?.operation !== undefined)

/** What has the Cloud at an address down now. One whose setup failed keeps its own screen. */
export function cloudOperationAt(
  state:
    | {
        readonly status: string
        readonly machine?: MayOperate | undefined
        readonly clouds?: readonly MayOperate[] | undefined
      }
    | undefined,
  origin: string | undefined,
): CloudOperation | undefined {
  if (state?.status !== 'connected' || !origin) return undefined
  const { machine, clouds = [] } = state
  if (machine?.origin === origin && machine.operation)
    return machine.status === 'failed' ? undefined : machine.operation
  return clouds.find((cloud) => cloud.origin === origin)?.operation
}

/**
 * Gives every screen that shows an operation a hard end, fixed by this computer's clock as it is first shown: a service
 * that goes on sending the operation never holds a screen up for ever.
 */
export function createOperationOutages({ now }: Pick<Clock, 'now'> = dayClock) {
  const ends = new Map<string, number>()

  return {
    /** The operation, for as long as this outage of a place may be shown. */
    shown(place: string, operation: CloudOperation | undefined): CloudOperation | undefined {
      if (!operation) return undefined
      const end = ends.get(place) ?? operationEndsAt(operation, now())
      ends.set(place, end)
      return now() < end ? operation : undefined
    },
    /** The place answered: its next operation is a new outage. */
    clear: (place: string) => void ends.delete(place),
    endsAt: (place: string) => ends.get(place),
  }
}

/** However far this clock is from the service's, an operation is shown for its own span at most, and a while more. */
function operationEndsAt({ since, until }: CloudOperation, firstSeenAt: number): number {
  const left = Math.min(Math.max(0, until - since), Math.max(0, until - firstSeenAt))
  return firstSeenAt + left + GRACE_MS
}
