import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** The kind of package that the app came as: what its makers wrote down beside it, or else how it was started. */
export function packageTypeOf({ resources, env }: { resources: string; env: NodeJS.ProcessEnv }): string | undefined {
  try {
    const marked = readFileSync(join(resources, 'package-type'), 'utf8')
    if (marked) return marked.trim() || undefined
  } catch {
    // Nobody did.
  }
  return env.APPIMAGE ? 'AppImage' : undefined
}
