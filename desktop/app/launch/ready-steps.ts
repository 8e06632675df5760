import type { Log } from '../../ground/log.ts'

/** One step of the launch once windows can be made. A step that answers "stop" ends the launch's work. */
export interface ReadyStep {
  readonly name: string
  run(): unknown
}

/** Runs the steps one after another, waiting for each that gives something to wait for. */
export async function runReadySteps(
  steps: readonly ReadyStep[],
  { log, failed }: { log: Log; failed: () => Promise<unknown> },
) {
  for (const { name, run } of steps) {
    try {
      if ((await run()) === 'stop') return
    } catch (error) {
      log(`launch stopped at ${name}: ${error instanceof Error ? error.stack : error}`)
      await failed()
      return
    }
  }
}
