import type { Clock } from '../../ground/clock.ts'
import type { InstallState } from './forms.ts'

const TOGETHER_MS = 5_000

interface Report extends InstallState {
  /** Of the catalog that it is about. */
  readonly libraryVersion: number
}

/** Tells the portal what became of its packages: the newest state alone, and each but once. */
export function createReports({ send, clock }: { send: (report: Report) => Promise<unknown>; clock: Clock }) {
  let newest: Report | undefined
  /** Nobody was told it in this run, or the last try failed. */
  let isOwed = true
  let callOff: (() => void) | undefined
  let sending: Promise<void> | undefined
  let canSend = false

  function soon() {
    callOff ??= clock.after(TOGETHER_MS, () => {
      callOff = undefined
      if (sending) void sending.then(soon)
      else if (newest && canSend) sending = post(newest)
    })
  }

  async function post(report: Report) {
    // From now on: a look at the portal in the meantime sends nothing twice.
    isOwed = false
    try {
      await send(report)
    } catch {
      isOwed = true
    }
    sending = undefined
  }

  return {
    /** The server says what became of them. */
    news(report: Report) {
      newest = report
      isOwed = true
      if (canSend) soon()
    },
    /** The portal was reached, and takes reports or doesn't. */
    reached(takes: boolean) {
      canSend = takes
      if (takes && isOwed && newest) soon()
    },
    forget() {
      newest = undefined
      isOwed = true
      callOff?.()
      callOff = undefined
    },
  }
}
