import { join } from 'node:path'
import { createBotBrowsers } from '../lending/device-link/bot-browsers.ts'
import { bundledBrowser, canBeKeptIn } from '../lending/device-link/browser-program.ts'
import { createChromeDoor } from '../lending/device-link/chrome-door.ts'
import { runDeviceLink } from '../lending/device-link/device-link.ts'
import { browserFolders, browserPorts } from '../lending/jobs/mcp/own-ports.ts'
import type { LinkNeeds } from '../lending/loop/device-links.ts'
import type { Ground } from './ground.ts'

/** What browsers of the person's Clouds reach by way of this computer. `ownPorts`: those of the app. */
export async function openDeviceLink(
  {
    shell: { life, profiles, isAnothers },
    openSocket,
    env,
    path,
    log,
  }: Pick<Ground, 'shell' | 'openSocket' | 'env' | 'path' | 'log'>,
  ownPorts: () => readonly number[],
) {
  const where = { home: life.folder('home'), localAppData: env.LOCALAPPDATA }
  const chrome = createChromeDoor(browserFolders(where), { isAnothers })
  const egress = { isAnothers, ownPorts: async () => [...ownPorts(), ...(await browserPorts(where))] }
  const { cookies } = profiles.get()
  const program = bundledBrowser(
    life.facts.packaged ? join(life.folder('resources'), 'browser-engine') : env.KIV_BOT_BROWSER_BUNDLE,
  )
  const isKept = program !== undefined && (await canBeKeptIn(program))
  const browsers = isKept ? createBotBrowsers({ program, root: path('bot-browsers'), log }) : undefined
  const link: Omit<LinkNeeds, 'record'> = {
    connect: async (about) => (await runDeviceLink(about, { openSocket, egress, chrome, browsers })).code,
    cookies: async ({ origin }) => (await cookies.list(origin)).map(({ name, value }) => `${name}=${value}`).join('; '),
  }
  return { link, browsers }
}
