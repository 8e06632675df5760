import { hostname } from 'node:os'
import type { Grant } from '../grants/grant.ts'
import type { Taken } from '../grants/servers.ts'
import type { SharedFolder } from '../job.ts'
import type { LentOverLink } from './device-links.ts'

const PLATFORMS: readonly string[] = ['darwin', 'win32', 'linux']

/** How this computer introduces itself to a place. What a place doesn't take is left out: an older one refuses it. */
export function introduction({
  grant: { id, environmentId, terminal, computer, cloud },
  folders,
  takes,
  overLink,
  localEnvironments,
  platform = process.platform,
}: {
  readonly grant: Grant
  /** Those that are there. */
  readonly folders: readonly SharedFolder[]
  readonly takes: Taken
  readonly overLink: LentOverLink
  /** The ids of this computer's own servers. Nothing where no MCP server can run for a Cloud. */
  readonly localEnvironments: readonly string[] | undefined
  readonly platform?: NodeJS.Platform
}) {
  return {
    id,
    name: hostname().slice(0, 120),
    environmentId,
    folders: folders.map(({ id, name, write }) => ({ id, name, write })),
    terminal,
    computer,
    ...(takes.has('lendingDetails') && PLATFORMS.includes(platform) && { platform }),
    ...(cloud && takes.has('deviceLink') && { internet: overLink.internet }),
    ...(cloud && takes.has('myChromeLink') && { chrome: overLink.chrome }),
    ...(cloud && takes.has('botBrowserLink') && { browser: overLink.botBrowser }),
    ...(takes.has('commandTimeouts') && { commandTimeouts: true }),
    ...(takes.has('longCommands') && { longCommands: true }),
    ...(takes.has('fileEdits') && { fileEdits: true }),
    ...(cloud && takes.has('lentMcp') && localEnvironments && mcpFields(localEnvironments, takes)),
  }
}

const mcpFields = (environments: readonly string[], takes: Taken) => ({
  mcpServers: true,
  ...(environments.length > 0 && { environments: environments.slice(0, 8) }),
  ...(takes.has('mcpCaller') && { mcpCaller: true }),
})
