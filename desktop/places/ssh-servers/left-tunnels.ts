import type { ChildProcess } from 'node:child_process'
import * as v from 'valibot'
import { fittingItems } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { LeftProgram } from '../../this-computer/left-program.ts'

const noted = fittingItems(v.object({ pid: v.number(), command: v.string() }))

/**
 * ssh goes on without the app when that is killed. So what runs is written down, and ended by the next launch.
 */
export function createLeftTunnels({
  file,
  end,
  log,
}: {
  file: JsonFile
  end: (program: LeftProgram) => Promise<unknown>
  log: Log
}) {
  return {
    note(children: readonly ChildProcess[]) {
      // What stands last: where it leads.
      const running = children.map(({ pid, spawnargs }) => ({ pid, command: spawnargs.slice(-4).join(' ') }))
      try {
        file.write(running)
      } catch (error) {
        log(`ssh tunnels not noted: ${reasonOf(error)}`)
      }
    },
    async end() {
      let left: readonly LeftProgram[] = []
      try {
        left = v.parse(noted, file.read())
      } catch {
        // None yet.
      }
      await Promise.all(left.map(end))
    },
  }
}
