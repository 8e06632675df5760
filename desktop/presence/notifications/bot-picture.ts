import type { Picture, Pictures } from '../../../platform/pictures.ts'
import { BACKGROUND_HEADERS } from '../../ground/background-headers.ts'
import { type Clock, wait } from '../../ground/clock.ts'
import { type Fetch, readBytes, send } from '../../ground/requests.ts'

/** A note waits no longer for its picture. */
const PICTURE_MS = 1_500
const MOST_BYTES = 4 * 2 ** 20
/** As large as any desktop shows it. */
const SIDE = 256

/** Gets a bot's picture from the server of the page that names it, and from no other. Nothing where that fails. */
export async function readBotPicture(
  address: string,
  { origin, fetch, pictures, clock }: { origin: string; fetch: Fetch; pictures: Pictures; clock: Clock },
): Promise<Picture | undefined> {
  const url = address ? URL.parse(address, origin) : null
  if (url?.origin !== origin) return undefined

  async function read({ href }: URL) {
    const headers = { ...BACKGROUND_HEADERS, accept: 'image/*' }
    const answer = await send(href, { fetch, credentials: 'include', headers, wholeMs: PICTURE_MS, clock })
    const bytes = answer.ok ? await readBytes(answer, MOST_BYTES) : undefined
    const picture = bytes && (await pictures.readSmall(bytes, SIDE))
    return picture?.empty() ? undefined : picture
  }
  return Promise.race([read(url).catch(() => undefined), wait(clock, PICTURE_MS).then(() => undefined)])
}
