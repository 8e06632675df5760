import { Worker } from 'node:worker_threads'

/** Takes the engine's native windows out of everybody's sight as they are made. */
export interface WindowCatcher {
  /** The native window that they are kept in. Once it is there, none gets by. */
  parking(): Promise<number>
  /** The process whose windows are caught from now on. */
  follow(engine: number): void
}

export function createWindowCatcher(): WindowCatcher {
  const engine = new Int32Array(new SharedArrayBuffer(4))
  let caught: Promise<number> | undefined

  return {
    parking() {
      caught ??= start()
      return caught
    },
    follow(pid) {
      engine[0] = pid
    },
  }

  function start() {
    const thread = new Worker(new URL('./window-catcher.js', import.meta.url), {
      workerData: engine,
      execArgv: [],
      resourceLimits: { maxYoungGenerationSizeMb: 1 },
    })
    thread.unref()
    return new Promise<number>((settle) => void thread.once('message', settle))
  }
}
