import * as nodeModule from 'node:module'
import { fileURLToPath } from 'node:url'
import { createFolders } from '../platform/linux/life/folders.ts'
import { mainCompileCacheDir, settleCompileCache } from './launch/compile-cache.ts'

/**
 * The entry. Everything else is loaded from here, once its compiled form can be kept: a relaunch then reads it instead
 * of compiling it again.
 */
const { env } = process
const root = fileURLToPath(new URL('..', import.meta.url))
const packaged = env.KIV_DEVELOPMENT !== '1'
const folder = createFolders({ name: 'Marlzelk', app: root, resources: root, env })
const cache = mainCompileCacheDir({ packaged, userData: folder('data'), resourcesPath: root, env })
const { status } = cache ? nodeModule.enableCompileCache(cache) : {}
const { ENABLED, ALREADY_ENABLED } = nodeModule.constants.compileCacheStatus

const { createLinuxShell } = await import('../platform/linux/shell.ts')
const { startApp } = await import('./main.ts')
startApp(createLinuxShell({ packaged, folder }))

if (cache && (status === ENABLED || status === ALREADY_ENABLED))
  setTimeout(() => settleCompileCache({ module: nodeModule, root: cache }), 10_000).unref()
