import { createHash } from 'node:crypto'
import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

interface Wishes {
  /** Has all that is heard written to `development-relay.log`, a JSON line each. Secrets are marks. */
  readonly record?: boolean
  /** The relay takes no token. */
  readonly refuses?: boolean
}

const mark = (secret: unknown) => secret && createHash('sha256').update(String(secret)).digest('hex').slice(0, 8)

/**
 * What this program would tell a relay, by which phones come from anywhere. There is none in this project: a test says by
 * `development-relay.json` how it would be.
 */
export function createRelay({ folder, post }: { folder: string; post: (message: object) => void }) {
  function wishes(): Wishes {
    try {
      return JSON.parse(readFileSync(join(folder, 'development-relay.json'), 'utf8'))
    } catch {
      return {}
    }
  }

  return {
    hear(message: unknown) {
      const { type, transportKey, relay } = { ...(message as Readonly<Record<string, unknown>> | undefined) }
      const [, what] = /^marlzelk:companion-(e2e|e2e-redial)$/.exec(String(type)) ?? []
      if (!what) return
      const { record, refuses } = wishes()
      const { hostId, nodes, relayToken } = { ...(relay as Readonly<Record<string, unknown>> | null) }
      const heard = { what, key: mark(transportKey), relay: relay && { hostId, nodes, token: mark(relayToken) } }
      if (record) appendFileSync(join(folder, 'development-relay.log'), `${JSON.stringify(heard)}\n`, { mode: 0o600 })
      if (refuses && relay) post({ type: 'marlzelk:companion-e2e-token-rejected' })
    },
  }
}
