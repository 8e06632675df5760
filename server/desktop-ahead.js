// @ts-check
import { enableCompileCache } from 'node:module'

/**
 * What this computer's server stands on, loaded while the desktop still finds out on which data it is to run. Nothing here may
 * depend on that, or on the environment, which comes with it.
 */
const root = process.env.KIV_SERVER_COMPILE_CACHE
if (root) enableCompileCache(root)

const { areasIn } = await import('./http.ts')
await Promise.all([
  areasIn(new URL('place/rows/', import.meta.url)),
  import('../desktop/this-computer/lease/process-lease.ts'),
  import('./listen.ts'),
  import('./place/place.ts'),
  import('./place/private-answers.ts'),
  import('./place/sessions-elsewhere.ts'),
])
