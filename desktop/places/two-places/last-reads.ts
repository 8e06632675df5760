import * as v from 'valibot'
import { cleaner, fittingEntries } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { BOTS_MAX, HOUR, type LastRead, type ListedPlace, type ReadBots } from './elsewhere.ts'

const PLACES_MAX = 20
const ACCOUNTS_MAX = 20
export const isOwnKey = (key: string): key is string => /^(cloud|server):\S{1,300}$/.test(key)
const isAccount = (key: string): key is string => /^\S{0,200}$/.test(key)

const botName = v.pipe(v.string(), v.trim(), v.nonEmpty())
const read = v.object({
  name: botName,
  kind: v.picklist(['cloud', 'server']),
  bots: v.pipe(
    v.array(v.unknown()),
    v.transform((bots) => bots.filter((bot): bot is string => v.is(botName, bot)).slice(0, BOTS_MAX)),
  ),
  at: v.pipe(v.number(), v.safeInteger(), v.minValue(0)),
})
const document = cleaner(
  v.object({ v: v.literal(2), accounts: fittingEntries(fittingEntries(read, isOwnKey), isAccount) }),
)

/** What each account's own places had when they last said so, for the time when they can't be asked. */
export function createLastReads({ file, now }: { readonly file: JsonFile; readonly now: () => number }) {
  const load = (): Record<string, Record<string, LastRead>> => {
    try {
      return { ...(document(file.read())?.accounts as Record<string, Record<string, LastRead>> | undefined) }
    } catch {
      return {}
    }
  }
  const save = (before: string, accounts: ReturnType<typeof load>) => {
    if (JSON.stringify(accounts) === before) return
    try {
      file.write({ v: 2, accounts })
    } catch {
      // It is read again soon.
    }
  }

  return {
    of: (account: string): ReadonlyMap<string, LastRead> => new Map(Object.entries(load()[account] ?? {})),
    keep(account: string, { key, name, kind }: ListedPlace, { bots }: Pick<ReadBots, 'bots'>) {
      if (kind === 'team' || !isOwnKey(key)) return
      const accounts = load()
      const before = JSON.stringify(accounts)
      const known = accounts[account]?.[key]
      const same = known?.name === name && JSON.stringify(known.bots) === JSON.stringify(bots)
      // An account has one Cloud: a new address takes the old one's place.
      const others = Object.entries(accounts[account] ?? {}).filter(
        ([other, { kind: otherKind }]) => other === key || kind !== 'cloud' || otherKind !== 'cloud',
      )
      const entry = known && same && now() - known.at < HOUR ? known : { name, kind, bots, at: now() }
      const places = { ...Object.fromEntries(others), [key]: entry }
      accounts[account] = Object.fromEntries(Object.entries(places).slice(-PLACES_MAX))
      save(before, Object.fromEntries(Object.entries(accounts).slice(-ACCOUNTS_MAX)))
    },
    /** Nobody is signed in: what accounts had is forgotten. */
    forgetAccounts() {
      const accounts = load()
      save(JSON.stringify(accounts), accounts[''] ? { '': accounts[''] } : {})
    },
    /** This computer keeps its bots: a Cloud that only holds their conversations is no place of theirs. */
    forgetCloud(account: string) {
      const accounts = load()
      const before = JSON.stringify(accounts)
      const servers = Object.entries(accounts[account] ?? {}).filter(([, { kind }]) => kind !== 'cloud')
      accounts[account] = Object.fromEntries(servers)
      save(before, accounts)
    },
  }
}
export type LastReads = ReturnType<typeof createLastReads>
