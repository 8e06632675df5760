import * as v from 'valibot'
import { isWithin } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { moment } from '../clouds/forms.ts'
import { cloudSetupOf, readyCloudOrigin } from '../clouds/my-cloud.ts'

const FRESH_MS = 900_000
const record = cleaner(v.object({ origin: v.string(), readyAt: moment }))

/** Knows whether My Cloud was set up just now: its name may take minutes to be known everywhere. */
export function createReadyClock({ file, now = Date.now }: { file: JsonFile; now?: () => number }) {
  let beingSetUp = false
  let kept: { readonly ready: ReturnType<typeof record> } | undefined

  function read() {
    try {
      return record(file.read())
    } catch {
      return undefined
    }
  }

  return {
    /** A Cloud that is ready at first sight isn't new. */
    seen(state: CloudAccountState | undefined) {
      if (cloudSetupOf(state)) {
        beingSetUp = true
        return
      }
      const origin = readyCloudOrigin(state)
      if (!origin || !beingSetUp) return
      beingSetUp = false
      const ready = { origin, readyAt: now() }
      kept = { ready }
      try {
        file.write(ready)
      } catch {
        // It counts for the rest of this run.
      }
    },
    fresh(origin: string | undefined): boolean {
      kept ??= { ready: read() }
      const { ready } = kept
      return ready !== undefined && ready.origin === origin && isWithin(FRESH_MS, ready.readyAt, now())
    },
  }
}
export type ReadyClock = ReturnType<typeof createReadyClock>
