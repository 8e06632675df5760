// @ts-check
import * as nodeModule from 'node:module'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import product from '../package.json' with { type: 'json' }
import { configFolder } from '../platform/linux/life/config-folder.js'
import { mainCompileCacheDir } from './launch/compile-cache-folder.js'

// The entry. It is plain JavaScript and turns on the compile cache before anything else is loaded: a relaunch then
// reads every module as it was compiled, without its types. Taking them out of one file alone takes 60 ms.

const { env } = process
const root = fileURLToPath(new URL('..', import.meta.url))
const packaged = env.KIV_DEVELOPMENT !== '1'
const userData = join(configFolder(env), product.productName)
const cache = mainCompileCacheDir({ packaged, userData, resourcesPath: root, env })
const { ENABLED, ALREADY_ENABLED } = nodeModule.constants.compileCacheStatus
const status = cache && nodeModule.enableCompileCache(cache).status

await import('./server-child/own-listeners.ts')
const { beginLinuxShell } = await import('../platform/linux/begin.ts')
const { createFolders } = await import('../platform/linux/life/folders.ts')
const { beginLaunch } = await import('./launch/begin-launch.ts')

try {
  const begun = beginLinuxShell({
    facts: { packaged, name: product.productName, version: product.version },
    folder: createFolders({ userData, app: root, resources: root, env }),
    entry: 'com.marlzelk.app',
    icon: fileURLToPath(new URL('resources/app-icon.png', import.meta.url)),
    command: [process.execPath, ...process.execArgv, fileURLToPath(import.meta.url)],
    args: process.argv.slice(2),
    log: (line) => console.error(`[platform] ${line}`),
  })
  const launching = await beginLaunch(begun)
  if (launching) {
    // The engine comes up while the app loads.
    if (!launching.hidden) await begun.startEngine()
    const { startApp } = await import('./main.ts')
    startApp(await begun.shell(), launching)
  }
} catch (error) {
  console.error(error instanceof Error ? error.message : error)
  process.exit(1)
}

if (cache && (status === ENABLED || status === ALREADY_ENABLED)) {
  const settle = async () => {
    const { settleCompileCache } = await import('./launch/compile-cache.ts')
    settleCompileCache({ module: nodeModule, root: cache })
  }
  setTimeout(settle, 10_000).unref()
}
