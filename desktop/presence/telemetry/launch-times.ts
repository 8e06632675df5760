import type { LaunchWork } from './launch-work.ts'

/** The steps of a start, in the order in which a usual one reaches them. */
type LaunchMark =
  | 'codeStart'
  | 'mainImported'
  | 'ready'
  | 'splashMade'
  | 'splashShown'
  | 'leaseTaken'
  | 'keysRead'
  | 'serverForked'
  | 'serverSpawned'
  | 'serverListening'
  | 'serverReady'
  | 'windowMade'
  | 'windowNavigated'
  | 'windowShown'
/** Steps that the start waits for. */
type LaunchSpan = 'keychain' | 'lease'

interface Needs {
  /** Milliseconds since the process began. */
  readonly now?: () => number
  /** What it pays for outside of the app, if anybody counts that. */
  readonly work?: LaunchWork
}
const uncounted: LaunchWork = { counts: () => ({ children: [], net: {} }), end() {} }

/** Where the time of this start goes. The first time that a step is reached counts: a server that starts again moves none. */
export function createLaunchTimes({ now = () => performance.now(), work = uncounted }: Needs = {}) {
  const marks: Partial<Record<LaunchMark, number>> = {}
  const spans: Partial<Record<LaunchSpan, number>> = {}
  const rounded = (ms: number) => Math.max(0, Math.round(ms))

  return {
    marks: marks as Readonly<typeof marks>,
    spans: spans as Readonly<typeof spans>,
    work,
    mark(name: LaunchMark, at = now()) {
      marks[name] ??= rounded(at)
    },
    /** Answers what notes the span's end. */
    begin(name: LaunchSpan) {
      const began = now()
      return () => {
        spans[name] ??= rounded(now() - began)
      }
    },
  }
}
export type LaunchTimes = ReturnType<typeof createLaunchTimes>
