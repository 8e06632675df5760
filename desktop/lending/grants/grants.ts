import { randomBytes, randomUUID } from 'node:crypto'
import type { Secrets } from '../../../platform/secrets.ts'
import { type Clock, dayClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { Declined, EndReason, Grant } from './grant.ts'
import { openSavedGrants } from './saved-grants.ts'
import { OWN_HOME } from './servers.ts'

const SECRET = /^[\da-f]{64}$/
const SEALED = 'sealed:'

/**
 * What each place may use here, and what the person chose for all of them. In memory and in one file, which nobody else
 * writes: at every moment both say the same, unless the disk doesn't take an end of lending.
 */
export function createGrants({
  path,
  secrets,
  clock = dayClock,
  log,
  opened,
}: {
  readonly path: string
  readonly secrets: Secrets
  readonly clock?: Clock
  readonly log: Log
  /** The keyring gave secrets away that it had kept so far. */
  opened(): void
}) {
  const file = openSavedGrants(path, clock.now)
  let { records, strange, paused, terminal } = file.saved
  /** Secrets as the file has them, by grant: sealing one takes a moment, and no write may wait for it. */
  const sealed = new Map<string, string>()
  const changes = new Map<string, number>()
  let isPauseUnsaved = false
  /** The file still has a grant on that has ended. */
  let isEndUnsaved = false

  for (const [place, record] of records) {
    if (record.id === undefined || SECRET.test(record.secret ?? '')) continue
    sealed.set(record.id, record.secret ?? '')
    records = new Map(records).set(place, { ...record, secret: undefined })
  }
  const lent = () =>
    [...records].flatMap(([place, record]) => (record.id === undefined ? [] : [[place, record] as const]))

  function write(next = records, others = strange) {
    const written = [...next].map(([place, record]) => {
      const secret = record.id === undefined ? undefined : (sealed.get(record.id) ?? record.secret)
      return [place, { ...record, secret }] as const
    })
    file.write({ records: new Map(written), strange: others, paused, terminal })
    records = next
    strange = others
    isEndUnsaved = false
    if (paused) isPauseUnsaved = false
  }

  function put(place: string, record: Grant | Declined) {
    const before = records.get(place)
    const next = new Map(records).set(place, record)
    // An end counts at once, and goes into the next write if the disk doesn't take it now.
    if (!record.enabled) {
      records = next
      isEndUnsaved = true
    }
    write(next, without(strange, place))
    if (before?.id !== undefined && before.id !== record.id) sealed.delete(before.id)
  }

  async function seal({ id, secret }: { readonly id: string; readonly secret: string }, mayAsk: boolean) {
    // Without a keyring, the key would lie beside what it seals.
    if (!(await secrets.available()) || (await secrets.backend()) === 'basic_text') return
    const bytes = await secrets.encrypt(secret, { mayAsk })
    sealed.set(id, SEALED + Buffer.from(bytes).toString('base64'))
  }

  /** What a new grant is known by. */
  async function newKey({ mayAsk = false } = {}) {
    const key = { id: randomUUID(), secret: randomBytes(32).toString('hex') }
    await seal(key, mayAsk)
    return key
  }

  /** The secret of a grant; "lost" when nothing will ever open it, and nothing while the keyring doesn't. */
  async function unsealed(id: string): Promise<string | undefined> {
    const text = sealed.get(id) ?? ''
    if (!text.startsWith(SEALED)) return 'lost'
    try {
      const secret = await secrets.decrypt(Buffer.from(text.slice(SEALED.length), 'base64'))
      return SECRET.test(secret) ? secret : 'lost'
    } catch (error) {
      return Object(error).name === 'OtherKey' ? 'lost' : undefined
    }
  }

  async function openSecrets() {
    let isNews = false
    for (const [place, grant] of lent()) {
      try {
        if (grant.secret !== undefined) {
          if (!sealed.has(grant.id)) await seal({ id: grant.id, secret: grant.secret }, false)
          continue
        }
        const secret = await unsealed(grant.id)
        if (secret === undefined) continue
        // The server only knows who asks by it: with another one, everything that was lent still is.
        const key = secret === 'lost' ? await newKey() : { secret }
        if (records.get(place) !== grant) continue
        if (secret === 'lost') put(place, { ...grant, ...key })
        else records = new Map(records).set(place, { ...grant, ...key })
        isNews = true
      } catch (error) {
        log(`lending: ${reasonOf(error)}`)
      }
    }
    if (isNews) opened()
  }
  const stopListening = secrets.onChange(() => void openSecrets())

  return {
    /** Settles once the keyring was asked for all secrets, whatever it said. */
    ready: openSecrets(),
    of: (place: string) => records.get(place),
    /** Nothing for a place that has none, also because the person declined it. */
    grant(place: string): Grant | undefined {
      const record = records.get(place)
      return record?.id === undefined ? undefined : record
    },
    /** Whose Clouds this computer is lent to, or was. Who has no account is known by the server that is their home. */
    accounts(): readonly string[] {
      const all = [...new Set(lent().flatMap(([, { cloud }]) => cloud?.accountId ?? []))]
      const signedIn = all.filter((id) => !id.startsWith(OWN_HOME))
      return signedIn.length > 0 ? signedIn : all.slice(-1)
    },
    newKey,
    /** Begins a change of what a place may use. Answers whether it is still the newest: only that one counts. */
    begin(place: string): () => boolean {
      const turn = (changes.get(place) ?? 0) + 1
      changes.set(place, turn)
      return () => changes.get(place) === turn
    },
    /** Fails when it can't be saved. Then nothing more is lent than before, and what ended has ended. */
    put,
    /** As `put`. */
    drop(place: string) {
      const { id } = records.get(place) ?? {}
      records = without(records, place)
      write(records, without(strange, place))
      if (id) sealed.delete(id)
    },
    /** Turns a grant off, as `put` does. Once more, it tries again what wasn't saved. */
    end(place: string, reason: EndReason | 'you') {
      const record = records.get(place)
      if (record?.id !== undefined && record.enabled)
        put(place, { ...record, enabled: false, stopped: { reason, at: clock.now() } })
      else if (isEndUnsaved) write()
    },

    paused: () => paused,
    /** The file doesn't say what the person chose last, to pause or to go on. */
    isPauseUnsaved: () => isPauseUnsaved,
    /** Counts at once, saved or not. */
    pause() {
      paused = true
      isPauseUnsaved = !takes(write)
    },
    /** Only once it is saved. Answers whether it is. */
    resume(): boolean {
      paused = false
      isPauseUnsaved = !takes(write)
      paused = isPauseUnsaved
      return !paused
    },

    terminal: () => terminal,
    /** Fails when it can't be saved; then the choice is what it was. */
    chooseTerminal(on: boolean) {
      const before = terminal
      terminal = on
      try {
        write()
      } catch (error) {
        terminal = before
        throw error
      }
    },
    close: stopListening,
  }
}
export type Grants = ReturnType<typeof createGrants>

const without = <Value>(all: ReadonlyMap<string, Value>, key: string) =>
  new Map([...all].filter(([other]) => other !== key))

function takes(write: () => void): boolean {
  try {
    write()
    return true
  } catch {
    return false
  }
}
