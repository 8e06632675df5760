import { readBytes, readJson } from './requests.ts'

/** What a Cloud or server said to one request. */
export interface CloudAnswer {
  readonly status: number
  /** Whether it did what was asked. The page of a proxy never says so. */
  readonly ok: boolean
  /** The decoded JSON; null when there was none. */
  readonly body: unknown
  /** Whether the server itself spoke: false for the page of a proxy, whatever its status. */
  readonly own: boolean
}

/** A big Cloud's list of all that it holds comes to tens of megabytes. */
const ANSWER_MAX_BYTES = 64 * 2 ** 20

/** What a Cloud answered, read to its end. Fails when it breaks off. */
export async function readAnswer(response: Response): Promise<CloudAnswer> {
  const read = await readJson(response, ANSWER_MAX_BYTES)
  const { status } = response
  if (typeof read !== 'string') return { status, ok: response.ok, body: read.json, own: true }
  return { status, ok: response.ok && read === 'empty', body: null, own: read === 'too large' }
}

/**
 * A file that was asked for. Nothing where the server itself says that there is none, or where it is larger than this. A
 * failure is no answer: whoever took it for one would do without the file for good.
 */
export async function readFile(response: Response, maxBytes: number): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (response.ok) return readBytes(response, maxBytes)
  const { own, status } = await readAnswer(response)
  if (own && status === 404) return undefined
  throw Object.assign(new Error('A file was not handed over.'), { status })
}
