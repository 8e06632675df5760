import * as nodeModule from 'node:module'
import { fileURLToPath } from 'node:url'
import product from '../package.json' with { type: 'json' }
import { createFolders } from '../platform/linux/life/folders.ts'
import { mainCompileCacheDir, settleCompileCache } from './launch/compile-cache.ts'

/**
 * The entry. Everything else is loaded from here, once its compiled form can be kept: a relaunch then reads it instead
 * of compiling it again.
 */
const { env } = process
const root = fileURLToPath(new URL('..', import.meta.url))
const packaged = env.KIV_DEVELOPMENT !== '1'
const folder = createFolders({ name: product.productName, app: root, resources: root, env })
const cache = mainCompileCacheDir({ packaged, userData: folder('data'), resourcesPath: root, env })
const { status } = cache ? nodeModule.enableCompileCache(cache) : {}
const { ENABLED, ALREADY_ENABLED } = nodeModule.constants.compileCacheStatus

const [{ createLinuxShell }, { startApp }] = await Promise.all([
  import('../platform/linux/shell.ts'),
  import('./main.ts'),
])
try {
  const shell = await createLinuxShell({
    facts: { packaged, name: product.productName, version: product.version },
    folder,
    entry: 'com.marlzelk.app',
    icon: fileURLToPath(new URL('resources/app-icon.png', import.meta.url)),
    command: [process.execPath, ...process.execArgv, fileURLToPath(import.meta.url)],
    args: process.argv.slice(2),
    log: (line) => console.error(`[platform] ${line}`),
  })
  startApp(shell)
} catch (error) {
  console.error((error as Error).message)
  process.exit(1)
}

if (cache && (status === ENABLED || status === ALREADY_ENABLED))
  setTimeout(() => settleCompileCache({ module: nodeModule, root: cache }), 10_000).unref()
