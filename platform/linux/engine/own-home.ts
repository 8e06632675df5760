import { copyFileSync, existsSync, mkdirSync, readdirSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Where a home has the certificates that the person trusts, and beside them the keys to their own. */
const certificates = '.pki/nssdb'
const trusted = join(certificates, 'cert9.db')

/**
 * Gives the engine a home that is the person's but for those keys. Any server that a page or a frame in it asks for
 * something can want one. The engine would offer them over that page, and Enter would tell the server who the person is.
 */
export function homeWithoutKeys({
  folder,
  home = homedir(),
  log,
}: {
  /** The engine's own. */
  folder: string
  home?: string
  log: (line: string) => void
}): NodeJS.ProcessEnv {
  const own = join(folder, 'Home')
  try {
    mkdirSync(join(own, certificates), { recursive: true, mode: 0o700 })
    if (existsSync(join(home, trusted))) copyFileSync(join(home, trusted), join(own, trusted))
    const there = new Set(readdirSync(own))
    // Fonts, pointers and how keys are put together.
    for (const name of readdirSync(home))
      if (name.startsWith('.') && !there.has(name)) symlinkSync(join(home, name), join(own, name))
  } catch (error) {
    log(`the engine has only a part of the person's home: ${(error as Error).message}`)
  }
  const { XDG_CONFIG_HOME, XDG_CACHE_HOME, XDG_DATA_HOME } = process.env
  return {
    HOME: own,
    // It also keeps its caches by where these lie.
    XDG_CONFIG_HOME: XDG_CONFIG_HOME || join(home, '.config'),
    XDG_CACHE_HOME: XDG_CACHE_HOME || join(home, '.cache'),
    XDG_DATA_HOME: XDG_DATA_HOME || join(home, '.local/share'),
  }
}
