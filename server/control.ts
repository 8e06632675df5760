import { createHash } from 'node:crypto'
import { appendFileSync, readFileSync } from 'node:fs'
import type { IncomingHttpHeaders } from 'node:http'
import { join } from 'node:path'
import * as v from 'valibot'
import type { Caller, Incoming } from './incoming.ts'

/** What happens to some requests, in place of a polite answer. */
const wishForm = v.object({
  /** Which ones: a method and the beginning of a path, such as "POST /api/cloud-send". Without it, every request. */
  at: v.optional(v.string(), ''),
  /** The first of them that is meant, and how many from there on. */
  nth: v.optional(v.number(), 1),
  times: v.optional(v.number(), Number.POSITIVE_INFINITY),
  /** Milliseconds before anything else happens. */
  after: v.optional(v.number()),
  /** A process that is killed as the request comes in: the app, at this very step. */
  kill: v.optional(v.number()),
  /** An answer of somebody else's, before anything takes effect. */
  answer: v.optional(
    v.union([
      v.object({ redirect: v.string() }),
      v.object({ proxy: v.number() }),
      v.object({
        status: v.number(),
        body: v.optional(v.unknown()),
        headers: v.optional(v.record(v.string(), v.string())),
      }),
    ]),
  ),
  /** How it ends otherwise: "never" changes nothing; the others come after the request took effect. */
  fate: v.optional(v.picklist(['never', 'lost', 'cut', 'restart'])),
})
export type Wish = v.InferOutput<typeof wishForm>

/** How a test wants a server to behave, from a file in its data folder. Without one it is well and keeps no record. */
const stateForm = v.object({
  /** Writes environment, requests and private messages to `development-server.log`, a JSON line each. Secrets are marks. */
  record: v.optional(v.boolean(), false),
  wishes: v.optional(v.array(wishForm), []),
  /** Another server answers at this address: its id. */
  identity: v.optional(v.string()),
  /** It was updated. */
  version: v.optional(v.string()),
  /** The newest release that it hears of. */
  latest: v.optional(v.string()),
  /** The coding engines on its machine, each with its newest release. */
  engines: v.optional(v.array(v.object({ name: v.string(), current: v.string(), latest: v.string() })), []),
  fullDisk: v.optional(v.boolean(), false),
  /** This computer may be lent to servers that are neither Clouds nor the person's own. */
  sharedComputers: v.optional(v.boolean(), false),
  /** The person wants no computer lent to this server of theirs. */
  lendingOff: v.optional(v.boolean(), false),
  /** What it says of its disk. */
  disk: v.optional(v.object({ freeBytes: v.number(), volumeBytes: v.optional(v.number()) }), {
    freeBytes: 100 * 2 ** 30,
  }),
  /** How long a backup takes to be read, a few bytes at a time. */
  backupMs: v.optional(v.number(), 0),
  /** What is wrong with a release of the app: its feed's signature, its file's size, or one byte of that. */
  brokenRelease: v.optional(v.picklist(['signature', 'size', 'byte'])),
  /** How long each quarter of a megabyte of it takes. */
  releaseMs: v.optional(v.number(), 0),
  /** What an organization's portal gives and asks in place of the usual, such as a `policy`; null takes a part away. */
  organization: v.optional(
    v.looseObject({
      /** Its own access has ended. */
      ended: v.optional(v.boolean()),
      /** Of a package, by the name of its file: it is off, or a byte of it changes on the way. */
      packages: v.optional(v.record(v.string(), v.picklist(['off', 'changed']))),
    }),
    {},
  ),
  listenAfterMs: v.optional(v.number(), 0),
  neverListen: v.optional(v.boolean(), false),
  hearPortAfterMs: v.optional(v.number(), 0),
  ignoreTermination: v.optional(v.boolean(), false),
  pid: v.optional(v.number()),
  /** Ends with this code instead of starting. */
  exitCode: v.optional(v.number()),
})
export type ControlState = v.InferInput<typeof stateForm>

/** Names of a server's files that are a test's, not the person's. */
export const CONTROL_FILE = 'development-server.json'
export const RECORD_FILE = 'development-server.log'

/** Read at each look, so that a test can change its mind. */
export const readControl = (dataDir: string) => stateIn(wishedText(dataDir))
const stateIn = (text: string) => v.parse(stateForm, JSON.parse(text))

function wishedText(dataDir: string): string {
  try {
    return readFileSync(join(dataDir, CONTROL_FILE), 'utf8')
  } catch {
    // No file, no wishes.
    return '{}'
  }
}

/** One request, as the record keeps it. */
export interface AskedEntry {
  readonly kind: 'request'
  readonly at: number
  readonly method: string
  readonly url: string
  readonly headers: Readonly<{ [name: string]: string }>
  readonly who: Caller['role']
  /** The session or device that signed it. */
  readonly id?: string
  readonly wish?: Wish
  readonly power?: string
}

type Record = (kind: 'environment' | 'request' | 'message', detail: object) => void

/** A test's hold on a running server: its wishes, and the record of everything asked. */
export function createControl({ dataDir, now }: { dataDir: string; now: () => number }) {
  let met = new Map<Wish, number>()
  let wished = '{}'
  let current = stateIn(wished)

  function state() {
    const text = wishedText(dataDir)
    if (text !== wished) {
      current = stateIn(text)
      wished = text
      met = new Map()
    }
    return current
  }
  const record: Record = (kind, detail) => {
    if (!state().record) return
    appendFileSync(join(dataDir, RECORD_FILE), `${withoutSecrets(JSON.stringify({ kind, ...detail }))}\n`, {
      mode: 0o600,
    })
  }

  return {
    record,
    state,
    /** The first wish that this request meets. Each counts the requests that it is about, from when it was written. */
    wishFor(route: string): Wish | undefined {
      let found: Wish | undefined
      for (const wish of state().wishes.filter(({ at }) => route.startsWith(at))) {
        const count = (met.get(wish) ?? 0) + 1
        met.set(wish, count)
        if (count >= wish.nth && count < wish.nth + wish.times) found ??= wish
      }
      return found
    },
    asked(
      { method, url, headers }: Pick<Incoming, 'method' | 'url' | 'headers'>,
      { role, id }: Caller,
      more: { wish?: Wish | undefined; power?: string | undefined } = {},
    ) {
      if (!state().record) return
      const detail = { at: now(), method, url, headers: masked(headers), who: role, id }
      record('request', { ...detail, ...more })
    },
  }
}
export type Control = ReturnType<typeof createControl>

const SECRET_HEADERS = [
  'authorization',
  'cookie',
  'x-marlzelk-desktop-owner',
  'x-marlzelk-companion',
  'x-kiv-computer-secret',
]
/** Tokens, and the secret part of a key pair. */
const TOKEN = /kiv_[\w-]{8,}|\b[0-9a-f]{64}\b|(?<="d":")[\w-]{43}/g

/** The same secret leaves the same mark, so that a test can tell two apart without reading them. */
const mark = (secret: string) => `•${createHash('sha256').update(secret).digest('hex').slice(0, 8)}`
const withoutSecrets = (text: string) => text.replace(TOKEN, mark)

const masked = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      SECRET_HEADERS.includes(name) ? mark(String(value)) : String(value),
    ]),
  )
