import { isWithin } from '../../ground/clock.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { CloudPower } from './machine.ts'

/** Between two wakes that focus asked for, however often the window gets it. */
const GAP_MS = 900_000
/** Only for somebody who used My Cloud from this computer lately. */
const USED_WITHIN_MS = 604_800_000
const USED_WRITE_MS = 3_600_000

/** Wakes My Cloud as the person comes back to the app, so that their first message needn't wait for it. */
export function createCloudFocusWake({
  env,
  account,
  file,
  now = Date.now,
  log,
}: {
  env: NodeJS.ProcessEnv
  account: () => { power(): CloudPower | undefined; wakeHome(): Promise<string | undefined> } | undefined
  /** Keeps when My Cloud was last used from here. */
  file: JsonFile
  now?: () => number
  log: (line: string) => void
}) {
  let lastWake = Number.NEGATIVE_INFINITY
  let usedAt: number | undefined

  function isUsedWithin(ms: number): boolean {
    usedAt ??= read()
    return isWithin(ms, usedAt, now())
  }
  function read(): number {
    try {
      const stored = Object(file.read()).usedAt
      if (Number.isFinite(stored)) return stored
    } catch {
      // It counts as never used.
    }
    return Number.NEGATIVE_INFINITY
  }

  function noteUse() {
    if (isUsedWithin(USED_WRITE_MS)) return
    usedAt = now()
    try {
      file.write({ usedAt })
    } catch {
      // It counts for the rest of this run.
    }
  }

  return {
    /** Answers whether a wake was asked for. */
    focused({ shown, showingCloud }: { shown: boolean; showingCloud: boolean }): boolean {
      // My Cloud's own page wakes it.
      if (showingCloud) noteUse()
      if (showingCloud || !shown || env.KIV_CLOUD_FOCUS_WAKE !== '1') return false
      if (!isUsedWithin(USED_WITHIN_MS) || isWithin(GAP_MS, lastWake, now())) return false
      const client = account()
      if (client?.power()?.state !== 'asleep') return false
      lastWake = now()
      client.wakeHome().then(
        (answer) => log(`cloud: asked My Cloud to wake on focus (${answer ?? 'no answer'})`),
        () => {},
      )
      return true
    },
    blurred({ showingCloud }: { showingCloud: boolean }) {
      if (showingCloud) noteUse()
    },
  }
}
