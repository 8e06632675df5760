import * as v from 'valibot'
import { cleaner, whole, withoutMissing } from '../../ground/forms.ts'
import { unreadableRecord } from '../../this-computer/credentials/encrypted-record.ts'

const time = whole(0, Number.MAX_SAFE_INTEGER)
const form = v.pipe(
  v.object({
    version: v.picklist([1, 2]),
    scope: v.pipe(v.string(), v.maxLength(8_192)),
    nextBackupAt: time,
    lastAttemptAt: v.optional(time),
    lastBackupAt: v.optional(time),
  }),
  v.transform((saved): SavedSchedule => withoutMissing({ ...saved, version: 2 as const })),
)
const clean = cleaner(form)

/** When this computer is backed up next, as it is saved. */
export interface SavedSchedule {
  readonly version: 2
  /** Whose backups they are, and of which folder. */
  readonly scope: string
  readonly nextBackupAt: number
  readonly lastAttemptAt?: number
  readonly lastBackupAt?: number
}

export interface ScheduleFile {
  read(): Promise<unknown>
  /** Null removes it. */
  write(schedule: SavedSchedule | null): Promise<void>
}

/** What is saved; null for nothing, and "unusable" for what can never be read. Fails while it can't be read now. */
export async function readSchedule(file: ScheduleFile): Promise<SavedSchedule | null | 'unusable'> {
  const saved = await file.read().catch((error) => {
    if (unreadableRecord(error)) return undefined
    throw error
  })
  if (saved === null) return null
  const schedule = clean(saved)
  // An older app kept a password beside the rest.
  if (schedule && Object(saved).version === 1) await file.write(schedule)
  return schedule ?? 'unusable'
}
