import type { Off } from '../../events.ts'
import type { Profile } from '../../profiles.ts'
import type { createEngineFolder } from './engine-folder.ts'

/** What was last set counts; what somebody listens for, until they stop. */
const setters = ['setPermissions', 'setDisplayCapture', 'setSpellcheck', 'setProxy'] as const
const listeners = ['onDownload', 'onAnswered'] as const

interface Rule {
  readonly name: string
  ask(profile: Profile): unknown
  readonly offs: unknown[]
}

interface Part {
  readonly profile: Profile
  readonly cookies: { changed(): void } | undefined
}

const prefix = 'persist:apart '

/**
 * The origins that have a partition of their own, though their pages live in the app's own session: whatever is asked of
 * that session counts in each of them, also in those that begin later.
 */
export function createApart({ folder }: { folder: Pick<ReturnType<typeof createEngineFolder>, 'drop' | 'dropCache'> }) {
  const parts = new Map<string, Part>()
  const rules = new Set<Rule>()
  let isApart = (_origin: string) => false

  /** Where an address is stored that a page of this partition loads. */
  function partitionFor(partition: string | undefined, url: string): string | undefined {
    const origin = partition === undefined ? URL.parse(url)?.origin : undefined
    return origin !== undefined && isApart(origin) ? prefix + origin : partition
  }

  function shared(own: Profile, name: (typeof setters | typeof listeners)[number]) {
    return (...details: unknown[]) => {
      const ask = (profile: Profile) => (profile[name] as (...all: unknown[]) => unknown)(...details)
      const answer = ask(own)
      if (!listeners.some((one) => one === name)) for (const rule of rules) if (rule.name === name) rules.delete(rule)
      const rule: Rule = { name, ask, offs: [answer, ...[...parts.values()].map(({ profile }) => ask(profile))] }
      rules.add(rule)
      if (typeof answer !== 'function') return answer
      return () => {
        rules.delete(rule)
        for (const off of rule.offs as Off[]) off()
      }
    }
  }

  return {
    partitionFor,
    /** The origin whose partition this is, if it is one of them. */
    originOf: (partition = '') => (partition.startsWith(prefix) ? partition.slice(prefix.length) : undefined),
    partitionOf: (origin: string) => prefix + origin,
    has: (url: string) => partitionFor(undefined, url) !== undefined,
    keep(rule: typeof isApart) {
      isApart = rule
    },
    /** The app's own session, as the app knows it. */
    lead: (own: Profile): Profile => ({
      ...own,
      ...Object.fromEntries([...setters, ...listeners].map((name) => [name, shared(own, name)])),
      async clear(what) {
        await own.clear(what)
        // Its cookies are the session's own.
        if (what.kinds?.every((kind) => kind === 'cookies')) return
        const part = parts.get(what.origin)
        await part?.profile.clear(what)
        // The next account may open it before the folder goes.
        await (part ? part.profile.clearCache() : folder.dropCache(prefix + what.origin))
        folder.drop(prefix + what.origin, { used: part !== undefined })
      },
    }),
    add(origin: string, part: Part) {
      parts.set(origin, part)
      for (const { ask, offs } of rules) offs.push(ask(part.profile))
    },
    /** The session's cookies may have changed. */
    cookiesChanged() {
      for (const { cookies } of parts.values()) cookies?.changed()
    },
  }
}
