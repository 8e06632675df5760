import type { Child } from '../../../platform/children.ts'
import { placeKey } from '../../ground/place-key.ts'
import { createServerFact } from './server-fact.ts'

interface LinkCommands {
  /** The person's own Clouds may run commands here. */
  readonly on: boolean
  /** Servers of the person's own that may, each by its place key. */
  readonly places?: Readonly<Record<string, boolean>>
}

/** Tells the server which of the person's other places may run commands on this computer now. */
export function createLinkCommandsFact({
  server,
  log,
}: {
  server: () => Child | undefined
  log: (line: string) => void
}) {
  let fact: LinkCommands = { on: false }
  const { changed, serverStarted } = createServerFact({
    about: 'link commands',
    message: () => ({ type: 'marlzelk:link-commands', ...fact }),
    server,
    log,
  })

  return {
    observe(summary: unknown) {
      fact = readSummary(summary)
      changed()
    },
    serverStarted,
  }
}

function readSummary(summary: unknown): LinkCommands {
  const { paused, terminal, serverCommands } = { ...(summary as Record<string, unknown> | undefined) }
  if (paused === true) return { on: false }
  const on = terminal === true
  const servers = (Array.isArray(serverCommands) ? serverCommands : []).filter((id) => typeof id === 'string' && id)
  if (servers.length === 0) return { on }
  return { on, places: { cloud: on, ...Object.fromEntries(servers.map((id) => [`s${placeKey(id)}`, true])) } }
}
