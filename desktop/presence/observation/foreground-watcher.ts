import type { ChildProcess, SpawnOptions } from 'node:child_process'
import type { Readable } from 'node:stream'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import { type Category, categoryForProcess } from './categories.ts'
import { foregroundCommand } from './foreground-scripts.ts'
import { SAMPLE_MS } from './observed-window.ts'

/** The longest unfinished line that is held. */
const MAX_LINE = 4096
const RESTART_MIN_MS = 2_000
const RESTART_MAX_MS = 300_000
const HEALTHY_RUN_MS = 60_000

/** Knows what kind of program is in front, from a small program that names it. The name is kept nowhere. */
export function createForegroundWatcher({
  platform,
  spawn,
  parentPid,
  clock = realClock,
  log,
}: {
  platform: NodeJS.Platform
  spawn: (program: string, args: readonly string[], options: SpawnOptions) => ChildProcess
  /** Whose end the helper follows. */
  parentPid: number
  clock?: Clock
  log: Log
}) {
  const command = foregroundCommand(platform, { parentPid, everyMs: SAMPLE_MS })
  let isWanted = false
  /** Ends the helper that runs, and its part in this. */
  let endHelper: (() => void) | undefined
  let callOffRestart = () => {}
  let failures = 0
  let latest: { readonly category: Category; readonly at: number } | undefined

  function read(line: string) {
    const name = line.trim().replace(/^"(.*)"$/, '$1')
    latest = { category: categoryForProcess(name), at: clock.now() }
  }

  function startHelper() {
    if (!command) return
    const startedAt = clock.now()
    try {
      const errors = platform === 'darwin' ? 'pipe' : 'ignore'
      const helper = spawn(command.file, command.args, { stdio: ['ignore', 'pipe', errors], windowsHide: true })
      const isHeld = () => endHelper === end
      const ended = () => {
        if (!isHeld()) return
        endHelper = undefined
        latest = undefined
        startAgain(startedAt)
      }
      const end = () => {
        endHelper = undefined
        helper.kill()
      }
      endHelper = end
      for (const output of [helper.stdout, helper.stderr])
        if (output) eachLine(output, (line) => isHeld() && read(line))
      helper.on('exit', ended)
      helper.on('error', ended)
    } catch (error) {
      log(`routine observation: foreground helper did not start (${reasonOf(error)})`)
      startAgain(startedAt)
    }
  }

  function startAgain(startedAt: number) {
    failures = clock.now() - startedAt >= HEALTHY_RUN_MS ? 1 : failures + 1
    const waitMs = Math.min(RESTART_MIN_MS * 2 ** (failures - 1), RESTART_MAX_MS)
    log(`routine observation: foreground helper stopped; trying again in ${waitMs / 1_000}s`)
    callOffRestart = clock.after(waitMs, startHelper)
  }

  return {
    /** Whether programs can be named on this system. */
    supported: () => command !== undefined,
    start() {
      if (isWanted) return
      isWanted = true
      failures = 0
      startHelper()
    },
    stop() {
      isWanted = false
      callOffRestart()
      endHelper?.()
      latest = undefined
    },
    /** Nothing while no helper said anything of late. */
    category: (): Category | undefined =>
      latest && clock.now() - latest.at <= 3 * SAMPLE_MS ? latest.category : undefined,
  }
}
export type ForegroundWatcher = ReturnType<typeof createForegroundWatcher>

function eachLine(output: Readable, read: (line: string) => void) {
  let unfinished = ''
  output.setEncoding('utf8')
  output.on('data', (chunk: string) => {
    const lines = (unfinished + chunk).split(/\r?\n/)
    unfinished = (lines.pop() ?? '').slice(-MAX_LINE)
    lines.forEach(read)
  })
}
