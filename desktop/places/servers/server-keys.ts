import { createPublicKey, hash, randomBytes, verify } from 'node:crypto'
import { join } from 'node:path'
import * as v from 'valibot'
import { cleaner, fittingEntries, lenient } from '../../ground/forms.ts'
import { type JsonFile, jsonFile } from '../../ground/json-file.ts'
import type { Log } from '../../ground/log.ts'
import { type Fetch, readJson } from '../../ground/requests.ts'
import { DESCRIPTOR, QUESTION, signedText } from '../../ground/server-identity.ts'
import { reasonOf } from '../../ground/steps.ts'
import { changesWithNetwork } from './server-address.ts'

/** One that calls itself something else each time fills no file. */
const MOST_NAMES = 20
/** In place of a key: the person has just connected to whoever answers next, and to one without any. */
const [ANEW, NONE] = ['anew', 'none']

const document = v.object({ v: v.literal(1), origins: fittingEntries(fittingEntries(v.string())) })
const told = cleaner(v.looseObject({ environmentId: v.string(), key: lenient(v.string()), proof: lenient(v.string()) }))

/** In the app's data folder. */
export const serverKeysFile = (data: string) => jsonFile(join(data, 'server-keys.json'))

/**
 * A server's name is no secret: whoever once reached it can say it, too. So the key that a server has is noted when it first
 * answers, and from then on nobody else is believed that name at its address. One without a key has its name alone.
 */
export function createServerKeys({
  file,
  log,
}: {
  /** Holds no address. */
  readonly file: JsonFile
  readonly log: Log
}) {
  let held: v.InferOutput<typeof document> | undefined

  function known() {
    try {
      held ??= v.parse(document, file.read())
    } catch {
      held = { v: 1, origins: {} }
    }
    return held.origins
  }

  function note(origin: string, names: Readonly<Record<string, string | undefined>>) {
    held = { v: 1, origins: { ...known(), [nameOf(origin)]: names } }
    try {
      file.write(held)
    } catch (error) {
      log(`servers: could not keep a server's key (${reasonOf(error)})`)
    }
  }

  /** Whether the one who says this name has its key. */
  function isBelieved(origin: string, name: string, key: string | undefined): boolean {
    const names = known()[nameOf(origin)] ?? {}
    const noted = names[nameOf(name)]
    if (noted && noted !== ANEW) return noted === (key ?? NONE)
    const isNews = noted ?? (key && Object.keys(names).length < MOST_NAMES)
    if (isNews) note(origin, { ...names, [nameOf(name)]: key ?? NONE })
    return true
  }

  return {
    /** Asks as before, but whoever only says the name of a server with a key has no name in what this answers, or `other`. */
    proven:
      (fetch: Fetch, other?: string): Fetch =>
      async (url, init) => {
        const { origin, host, pathname } = new URL(url)
        if (pathname !== DESCRIPTOR || !changesWithNetwork(origin)) return fetch(url, init)
        const question = randomBytes(32).toString('base64url')
        const headers = new Headers(init.headers)
        headers.set(QUESTION, question)
        const answer = await fetch(url, { ...init, headers })
        if (!answer.ok) return answer
        const read = await readJson(answer)
        const server = typeof read === 'string' ? undefined : told(read.json)
        if (!server) return Response.json(null)
        const { environmentId, ...about } = server
        const isIt = isBelieved(origin, environmentId, provenKey(server, { host, question }))
        return Response.json(isIt ? server : { ...about, environmentId: other })
      },
    /** The person connects to whoever has this name there now, with a key of its own or without. */
    forget(origin: string, name: string) {
      const names = known()[nameOf(origin)] ?? {}
      if (names[nameOf(name)]) note(origin, { ...names, [nameOf(name)]: ANEW })
    },
  }
}
export type ServerKeys = ReturnType<typeof createServerKeys>

/** The key of whoever answered, if they could sign the question with it. */
function provenKey(
  { environmentId, key, proof }: NonNullable<ReturnType<typeof told>>,
  asked: { readonly host: string; readonly question: string },
) {
  if (!key || !proof) return undefined
  try {
    const theirs = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x: key }, format: 'jwk' })
    const signed = signedText({ environmentId, ...asked })
    const isTheirs = verify(null, signed, theirs, Buffer.from(proof, 'base64url'))
    return isTheirs ? theirs.export({ format: 'jwk' }).x : undefined
  } catch {
    return undefined // No key at all.
  }
}

/** What a file holds in place of an address. */
export const nameOf = (what: string) => hash('sha256', what).slice(0, 32)
