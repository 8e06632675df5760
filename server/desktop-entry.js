// @ts-check
import * as nodeModule from 'node:module'

/**
 * The server as the desktop starts it: with its compiled modules kept between starts. Nothing about that cache may
 * stop the server, and no program that the server starts sees it. Plain JavaScript: taking the types out of one file
 * before the cache is there takes as long as all the rest.
 */
const root = process.env.KIV_SERVER_COMPILE_CACHE
delete process.env.KIV_SERVER_COMPILE_CACHE

const status = root && nodeModule.enableCompileCache(root).status
const { ENABLED, ALREADY_ENABLED } = nodeModule.constants.compileCacheStatus
await import('./index.ts')
if (root && (status === ENABLED || status === ALREADY_ENABLED))
  setTimeout(async () => {
    const { settleCompileCache } = await import('../desktop/app/launch/compile-cache.ts')
    settleCompileCache({ module: nodeModule, root })
  }, 10_000).unref()
