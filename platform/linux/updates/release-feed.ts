import { createPublicKey, verify } from 'node:crypto'
import * as v from 'valibot'
import type { Profile } from '../../profiles.ts'
import { receive } from './receive.ts'
import { updateFailure } from './update-failure.ts'

const MOST_BYTES = 65_536

/** Where releases are told of, and the key that vouches for them. */
export const sourceForm = v.object({
  feed: v.pipe(v.string(), v.url(), v.startsWith('https:')),
  /** An Ed25519 key, in base64. */
  key: v.string(),
  /** What asks for the person's password. Whichever comes first on their path could keep it. */
  pkexec: v.optional(v.string(), '/usr/bin/pkexec'),
})

/** The makers' own words are a text in the feed, signed as it stands there. */
const feedForm = v.object({ release: v.string(), signature: v.string() })

const releaseForm = v.object({
  // It becomes part of a file's name.
  version: v.pipe(v.string(), v.regex(/^\d[\w.-]{0,40}$/)),
  notes: v.optional(v.string()),
  files: v.array(
    v.object({
      packageType: v.string(),
      /** As Node.js names it. */
      processor: v.string(),
      /** Also relative to the feed's. */
      address: v.string(),
      size: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
      /** In hex. */
      sha512: v.pipe(v.string(), v.regex(/^[\da-f]{128}$/)),
    }),
  ),
})
type Release = v.InferOutput<typeof releaseForm>
export type ReleaseFile = Release['files'][number]

/** The newest release, as its makers signed it. */
export async function readFeed(
  { feed, key }: v.InferOutput<typeof sourceForm>,
  fetch: Profile['fetch'],
): Promise<Release> {
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of receive(feed, fetch)) {
    size += piece.length
    if (size > MOST_BYTES) throw updateFailure('feed', 'the release feed is too long')
    pieces.push(piece)
  }
  const { release, signature } = read(feedForm, Buffer.concat(pieces).toString())
  const makers = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' })
  if (!verify(null, Buffer.from(release), makers, Buffer.from(signature, 'base64')))
    throw updateFailure('signature', 'the release feed is not signed by its makers')
  const { files, ...about } = read(releaseForm, release)
  return { ...about, files: files.map((file) => ({ ...file, address: new URL(file.address, feed).href })) }
}

function read<Form extends v.GenericSchema>(form: Form, text: string): v.InferOutput<Form> {
  try {
    return v.parse(form, JSON.parse(text))
  } catch (error) {
    throw updateFailure('feed', 'the release feed can’t be read', error)
  }
}
