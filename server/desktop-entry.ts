import * as nodeModule from 'node:module'
import { settleCompileCache } from '../desktop/app/launch/compile-cache.ts'

/**
 * The server as the desktop starts it: with its compiled modules kept between starts. Nothing about that cache may
 * stop the server, and no program that the server starts sees it.
 */
const root = process.env.KIV_SERVER_COMPILE_CACHE
delete process.env.KIV_SERVER_COMPILE_CACHE

const { status } = root ? nodeModule.enableCompileCache(root) : {}
const { ENABLED, ALREADY_ENABLED } = nodeModule.constants.compileCacheStatus
await import('./index.ts')
if (root && (status === ENABLED || status === ALREADY_ENABLED))
  setTimeout(() => settleCompileCache({ module: nodeModule, root }), 10_000).unref()
