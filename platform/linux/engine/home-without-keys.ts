import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { TrustedHere } from './added-authorities.ts'

const thisComputer: TrustedHere = {
  added: '/usr/local/share/ca-certificates',
  trusted: '/etc/ssl/certs/ca-certificates.crt',
}

/** Where a home has the certificates that the person trusts, and beside them the keys to their own. */
const certificates = '.pki/nssdb'
const trusted = join(certificates, 'cert9.db')
/** What the engine's were made of. Making them takes a hundredth of a second. */
const madeOf = join(certificates, 'made-of')

/**
 * Gives the engine a home that is the person's but for those keys. Any server that a page or a frame in it asks for
 * something can want one. The engine would offer them over that page, and Enter would tell the server who the person is.
 */
export function createHomeWithoutKeys({
  folder,
  home = homedir(),
  system = thisComputer,
  log,
}: {
  /** The engine's own. */
  folder: string
  home?: string
  /** What this computer trusts. */
  system?: TrustedHere
  log: (line: string) => void
}) {
  const own = join(folder, 'Home')
  let watched = false

  /** As the home is now. */
  function fill() {
    const there = new Map(readdirSync(own, { withFileTypes: true }).map((entry) => [entry.name, entry]))
    // By name alone: to look at a folder of a server that doesn't answer would hold up the start for minutes.
    const wanted = new Set(readdirSync(home))
    // Copied from another computer, they lead to where the home was there.
    const leadsHome = (name: string) => wanted.has(name) && readlinkSync(join(own, name)) === join(home, name)
    for (const [name, entry] of there) {
      if (!entry.isSymbolicLink() || leadsHome(name)) continue
      rmSync(join(own, name))
      there.delete(name)
    }
    for (const name of wanted) if (!there.has(name)) symlinkSync(join(home, name), join(own, name))
    if (!watched) watch(own, { persistent: false }, (_, name) => name && passOn(name)).on('error', () => {})
    watched = true
  }

  /** What the person trusts, and what was added to this computer's certificates. */
  async function trust() {
    mkdirSync(join(own, certificates), { recursive: true, mode: 0o700 })
    const [theirs, store, note] = [join(home, trusted), join(own, trusted), join(own, madeOf)]
    const now = [theirs, system.trusted].map((file) => existsSync(file) && statSync(file).ctimeMs).join()
    // A power cut can leave an empty one, with the note.
    const isEmpty = statSync(store, { throwIfNoEntry: false })?.size === 0
    if (!isEmpty && existsSync(note) && readFileSync(note, 'utf8') === now) return
    // Only the first start after a change needs this, and all others come sooner without it.
    const { addedAuthorities, trustAuthorities } = await import('./added-authorities.ts')
    const added = addedAuthorities(system)
    rmSync(store, { force: true })
    try {
      // Not as a copy, which would be read-only where theirs is. The note counts only once the disk has what it speaks of.
      if (existsSync(theirs)) writeFileSync(store, readFileSync(theirs), { flush: true })
      if (added.length) trustAuthorities(store, added)
      writeFileSync(note, now)
    } catch (error) {
      // The person's may be damaged, or somebody else's: each start tries it anew.
      rmSync(store, { force: true })
      if (added.length) trustAuthorities(store, added)
      throw error
    }
  }

  /** The engine's dialogs call this "Home", too, and what the person saves there belongs into the real one. */
  function passOn(name: string) {
    const made = join(own, name)
    const isLink = lstatSync(made, { throwIfNoEntry: false })?.isSymbolicLink() ?? true
    if (isLink || name.startsWith('.')) return
    let free = name
    for (let number = 2; existsSync(join(home, free)); number += 1) free = `${number} ${name}`
    try {
      renameSync(made, join(home, free))
      symlinkSync(join(home, free), made)
    } catch (error) {
      log(`what was saved stayed in ${own}: ${(error as Error).message}`)
    }
  }

  return {
    /** What the next engine is to have in its environment. */
    async environment(): Promise<NodeJS.ProcessEnv> {
      for (const part of [trust, fill]) {
        try {
          await part()
        } catch (error) {
          log(`the engine has only a part of the person's home: ${(error as Error).message}`)
        }
      }
      const { XDG_CONFIG_HOME, XDG_CACHE_HOME, XDG_DATA_HOME } = process.env
      return {
        HOME: own,
        // It also keeps its caches by where these lie.
        XDG_CONFIG_HOME: XDG_CONFIG_HOME || join(home, '.config'),
        XDG_CACHE_HOME: XDG_CACHE_HOME || join(home, '.cache'),
        XDG_DATA_HOME: XDG_DATA_HOME || join(home, '.local/share'),
      }
    },
  }
}
