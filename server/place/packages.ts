import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'
import type { Workspace } from '../workspace/workspace.ts'

const NEWEST_FORMAT = 3
const skillForm = v.object({ name: v.string(), text: v.string() })
const documentForm = v.object({
  bots: v.array(v.object({ name: v.string(), title: v.optional(v.string()), skills: v.array(skillForm) })),
})
type Contents = v.InferOutput<typeof documentForm>

const release = v.object({ version: v.string(), sha256: v.string(), formatVersion: v.number() })
const entryForm = v.object({
  packageId: v.string(),
  name: v.string(),
  tagline: v.string(),
  mode: v.picklist(['required', 'available', 'off']),
  offAction: v.picklist(['keep', 'remove']),
  release: v.nullable(release),
  withdrawnReleases: v.array(v.object({ sha256: v.string() })),
})
type Entry = v.InferOutput<typeof entryForm>
export const libraryForm = v.object({ digest: v.string(), catalog: v.object({ packages: v.array(entryForm) }) })
type Library = v.InferOutput<typeof libraryForm>

/** What is in this workspace of a package. */
interface Installed {
  readonly id: string
  /** The person wants it, although nobody has to have it. */
  readonly wanted?: true
  readonly version?: string
  readonly sha256?: string
  readonly bots: readonly string[]
  /** The organization took it back. */
  readonly taken?: Outcome | undefined
}

/** Why a package isn't here, as the portal is told. */
type Reason =
  'blob_unavailable' | 'invalid_package' | 'newer_app_required' | 'removed_locally' | 'withdrawn_by_publisher'
interface Outcome {
  readonly state: 'installed' | 'failed' | 'removed' | 'withdrawn'
  readonly reason?: Reason
}

/** Installs what the organization publishes, from where the desktop keeps it by its digests. */
export function createPackages({
  folder,
  workspace: { store, bots, chats, skills, moved, news },
  rests,
  tell,
}: {
  folder: string
  workspace: Workspace
  /** The bots live elsewhere: what is here is their copy, which nothing changes. */
  rests(): boolean
  tell(message: object): void
}) {
  const installed = store.records<Installed>('package')
  let library: Library | undefined
  let told = ''

  /** Looks at every package again: its file may have come since. */
  function install() {
    if (!library || rests()) return
    const { digest, catalog } = library
    let packages: readonly object[] = []
    const isKept = store.fits(() => {
      packages = catalog.packages.flatMap((entry) => {
        const outcome = follow(entry)
        const { version, sha256 } = installed.get(entry.packageId) ?? {}
        const about = outcome?.state === 'failed' || !version ? entry.release : { version, sha256 }
        return outcome && about
          ? { packageId: entry.packageId, release: about.version, sha256: about.sha256, ...outcome }
          : []
      })
    })
    if (!isKept) return
    const message = { type: 'marlzelk:managed-library-state', digest, packages }
    if (JSON.stringify(message) === told) return
    told = JSON.stringify(message)
    tell(message)
  }

  function follow(entry: Entry): Outcome | undefined {
    const { packageId: id, mode, offAction, release, withdrawnReleases } = entry
    const own = installed.get(id)
    const here = own?.version !== undefined && !own.taken ? own : undefined
    if (mode === 'off') {
      if (here && offAction === 'remove') return takeBack(here, { state: 'removed' })
      return own?.taken ?? (here && { state: 'installed' })
    }
    if (!release) {
      const isWithdrawn = withdrawnReleases.some(({ sha256 }) => sha256 === here?.sha256)
      if (here && isWithdrawn) return takeBack(here, { state: 'withdrawn', reason: 'withdrawn_by_publisher' })
      return own?.taken
    }
    if (mode === 'available' && !own?.wanted) return undefined
    if (here && !here.bots.some((bot) => bots.get(bot))) return { state: 'removed', reason: 'removed_locally' }
    if (here?.sha256 === release.sha256) return { state: 'installed' }
    if (release.formatVersion > NEWEST_FORMAT) return { state: 'failed', reason: 'newer_app_required' }
    const contents = read(release.sha256)
    if (typeof contents === 'string') return { state: 'failed', reason: contents }
    put(entry, release, contents)
    return { state: 'installed' }
  }

  function read(digest: string): Contents | Reason {
    let bytes: Buffer
    try {
      bytes = readFileSync(join(folder, 'blobs', `${digest}.json`))
    } catch {
      return 'blob_unavailable'
    }
    if (createHash('sha256').update(bytes).digest('hex') !== digest) return 'blob_unavailable'
    try {
      return v.parse(documentForm, JSON.parse(bytes.toString()))
    } catch {
      return 'invalid_package'
    }
  }

  /** What the person has changed of a bot stays so. */
  function put(
    { packageId: id }: Entry,
    { version, sha256 }: v.InferOutput<typeof release>,
    { bots: published }: Contents,
  ) {
    const own = installed.get(id)
    const here = published.map(({ name, title, skills: own }, at) => {
      const bot = bots.add({ id: `${id}-${at}`, name, title })
      chats.open({ threadId: bot.threadId, title: bot.name, bot: bot.id })
      for (const { name, text } of own) skills(bot.id).put({ id: name, text, enabled: true, source: 'organization' })
      moved(bot)
      return bot.id
    })
    for (const left of own?.bots.filter((bot) => !here.includes(bot)) ?? []) remove(left)
    installed.put({ id, version, sha256, bots: here, ...(own?.wanted && { wanted: true }) })
  }

  function takeBack(own: Installed, outcome: Outcome): Outcome {
    own.bots.forEach(remove)
    installed.change(own.id, { bots: [], taken: outcome })
    return outcome
  }

  /** Whether it comes only when the person says so. */
  function isChoice(id: string, mode: Entry['mode']): boolean {
    const own = installed.get(id)
    return mode === 'available' || (mode === 'required' && own?.version !== undefined && !own.taken)
  }

  function remove(id: string) {
    const bot = bots.get(id)
    if (!bot) return
    bots.remove(id)
    moved(bot)
  }

  return {
    /** Null hides them all. What is installed stays. */
    publish(next: Library | null) {
      library = next ?? undefined
      told = ''
      install()
      news()
    },
    install,
    /** What there is for the person, and what of it they have. */
    listed: () =>
      (library?.catalog.packages ?? []).flatMap(({ packageId: id, name, tagline, mode }) => {
        const own = installed.get(id)
        const isHere = own?.bots.some((bot) => bots.get(bot)) === true
        if (mode === 'off' && !isHere) return []
        return { id, name, tagline, state: isHere ? 'here' : isChoice(id, mode) ? 'choice' : 'coming' }
      }),
    /** The person wants one that nobody has to have, or that they had removed. */
    add(id: string): boolean {
      const isThere = library?.catalog.packages.some(({ packageId, mode }) => packageId === id && isChoice(id, mode))
      if (!isThere) return false
      installed.put({ id, bots: [], wanted: true })
      install()
      return installed.get(id)?.version !== undefined
    },
  }
}
export type Packages = ReturnType<typeof createPackages>
