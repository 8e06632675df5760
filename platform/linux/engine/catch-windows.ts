import { Worker } from 'node:worker_threads'
import { createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'

/** Takes the engine's native windows out of everybody's sight as they are made. */
export interface WindowCatcher {
  /** The native window that they are kept in. Once it is there, none gets by. */
  parking(): Promise<number>
  /** Told of each dialog that the engine has from the desktop's toolkit. The window manager shows it like any window. */
  onDialog(run: (window: number) => void): Off
  /** The process whose windows are caught from now on. */
  follow(engine: number): void
}

/** How soon it tries again where the screen has no room for one more program, in milliseconds. */
const retry = 500

export function createWindowCatcher(): WindowCatcher {
  const engine = new Int32Array(new SharedArrayBuffer(4))
  const events = createEmitter<{ dialog: number }>()
  let caught: Promise<number> | undefined

  return {
    parking() {
      caught ??= start()
      return caught
    },
    onDialog: (run) => events.on('dialog', run),
    follow(pid) {
      engine[0] = pid
    },
  }

  function start() {
    const there = Promise.withResolvers<number>()
    begin(there.resolve)
    return there.promise
  }

  function begin(settle: (parking: number) => void) {
    const thread = new Worker(new URL('./window-catcher.js', import.meta.url), {
      workerData: engine,
      execArgv: [],
      // Given arguments, even none, a thread also follows these, which are the person's for programs of their own.
      env: { ...process.env, NODE_OPTIONS: undefined },
      resourceLimits: { maxYoungGenerationSizeMb: 1 },
    })
    thread.unref()
    let isIn = false
    thread.on('message', ({ parking, dialog }) => {
      if (!parking) return events.emit('dialog', dialog)
      isIn = true
      settle(parking)
    })
    // Without it, no page would ever show.
    thread.on('exit', () => isIn || setTimeout(begin, retry, settle).unref())
  }
}
