import { createHash } from 'node:crypto'
import { type ProviderKey, WORKSPACE_CREDENTIALS } from '../../desktop/ground/provider-keys.ts'
import type { Named, Store } from './store.ts'

/** An app or a key, with all that it takes to use it. */
export interface Connection extends Named {
  readonly label: string
  /** The settings that carry a key, by their section. */
  readonly config?: Readonly<Record<string, unknown>>
  /** An MCP server's definition. */
  readonly server?: Readonly<Record<string, unknown>>
  readonly vaultKeys?: readonly string[]
  /** A sign-in that refreshes itself. */
  readonly signIn?: unknown
  readonly mailboxes?: readonly unknown[]
  /** Connected apps, and the account that they belong to. */
  readonly apps?: readonly string[]
  readonly account?: string
  /** The person's own project with them. */
  readonly project?: { readonly apiKey: string; readonly userId: string }
}

const SECTIONS = new Set(WORKSPACE_CREDENTIALS.map(({ section }) => section))
export const isKeySection = (name: string) => SECTIONS.has(name)

/** Apps and keys. Those in its environment are a place's own, too, though it never writes them down. */
export function createConnections({ store, environment }: { store: Store; environment: NodeJS.ProcessEnv }) {
  const kept = store.records<Connection>('connection')
  const given = new Map<string, Connection>()
  for (const { section, field, variable } of WORKSPACE_CREDENTIALS) {
    const value = environment[variable]
    if (value) addKey(given, { section, field }, value)
  }

  return {
    get: (id: string) => kept.get(id) ?? given.get(id),
    all: (): readonly Connection[] => [...kept.all(), ...[...given.values()].filter(({ id }) => !kept.get(id))],
    put: kept.put,
    change: (id: string, fields: Partial<Connection>) => kept.change(id, fields),
    saveKey: (section: string, fields: unknown) => kept.put(keyOf(section, fields)),
    /** A key that the app saves: an empty one is gone. `isKeptByApp`: this place has it for as long as it runs. */
    configure(section: string, fields: object, { isKeptByApp = false } = {}) {
      const { id, config } = keyOf(section, fields)
      const before = (kept.get(id) ?? given.get(id))?.config?.[section] as object | undefined
      const all = { ...before, ...config[section] }
      const left = Object.fromEntries(Object.entries(all).filter(([, value]) => value !== ''))
      kept.remove(id)
      given.delete(id)
      if (!Object.values(left).some((value) => typeof value === 'string')) return
      if (isKeptByApp) given.set(id, keyOf(section, left))
      else kept.put(keyOf(section, left))
    },
  }
}

const keyOf = <Fields>(section: string, fields: Fields) => ({
  id: `key:${section}`,
  label: section,
  config: { [section]: fields },
})

function addKey(
  to: Map<string, Connection>,
  { section, field }: Pick<ProviderKey, 'section' | 'field'>,
  value: string,
) {
  const before = to.get(`key:${section}`)?.config?.[section] as object | undefined
  const key = keyOf(section, { ...before, [field]: value })
  to.set(key.id, key)
}

/** Names one copy of a secret without telling it. */
export const digestOf = (secret: unknown, nonce = '') =>
  createHash('sha256')
    .update(nonce)
    .update(JSON.stringify(secret) ?? '')
    .digest('hex')
