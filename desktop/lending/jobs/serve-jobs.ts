import type { Ask, Told } from './job-process.ts'
import { createLentPrograms } from './programs/lent-programs.ts'
import { createProcessGroups } from './terminal/process-groups.ts'
import { probeShellPath } from './terminal/shell-path.ts'
import { works } from './works.ts'

/** What the process of lent jobs runs. The app asks, and hears of each work's end and of the commands that still run. */

const [, , rememberedPath] = process.argv
let path: Promise<string | undefined> | undefined
const groups = createProcessGroups({ tell: (groups) => tell({ groups }) })
const programs = createLentPrograms({ groups, shellPath, keep: (isKept) => tell({ isKept }) })
const stops = new Map<number, AbortController>()

process.on('message', async (ask: Ask) => {
  if ('stop' in ask) return stops.get(ask.stop)?.abort()
  const { id, work, asked } = ask
  const stop = new AbortController()
  stops.set(id, stop)
  try {
    tell({ id, answer: await works[work](asked as never, { signal: stop.signal, groups, programs, shellPath }) })
  } catch (error) {
    const { message, code } = Object(error)
    tell({ id, error: { message, code } })
  }
  stops.delete(id)
})

// Without the app, nobody else ends what bots have started here. A look at a dead disk would hold up any other end.
for (const end of ['disconnect', 'SIGTERM'] as const) {
  process.on(end, () => {
    groups.endAll()
    process.kill(process.pid, 'SIGKILL')
  })
}
tell({ groups: [] })

function tell(told: Told) {
  process.send?.(told, undefined, undefined, () => {})
}

/** The person's shell can take seconds to say it, so the app remembers it for the next process. */
function shellPath() {
  path ??= rememberedPath ? Promise.resolve(rememberedPath) : askShell()
  return path
}

async function askShell() {
  const found = await probeShellPath()
  if (found) tell({ shellPath: found })
  return found
}
