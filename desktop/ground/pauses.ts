import { setImmediate as turn } from 'node:timers/promises'

/** Nobody notices that they waited so long. */
const AT_ONCE_MS = 20

/** For work of seconds or minutes. Awaited after each bit of it, this lets in whoever asks for something meanwhile. */
export function createPauses() {
  let since = performance.now()
  return async () => {
    if (performance.now() - since < AT_ONCE_MS) return
    await turn()
    since = performance.now()
  }
}
