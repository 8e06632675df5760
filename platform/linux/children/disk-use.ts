import { readFileSync } from 'node:fs'

/** Whether a program's main thread has used a disk since the last look, or waits for one now. */
export function watchDiskUse(pid: number): () => boolean {
  const thread = `/proc/${pid}/task/${pid}`
  let used = ''
  return () => {
    const before = used
    try {
      used = String(readFileSync(`${thread}/io`, 'latin1').match(/^(read|write)_bytes.*/gm))
      return used !== before || /^State:\s+D/m.test(readFileSync(`${thread}/status`, 'latin1'))
    } catch {
      return false // It is gone, or the system doesn't tell.
    }
  }
}
