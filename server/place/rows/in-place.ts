import { Readable } from 'node:stream'
import type { ReadableStream } from 'node:stream/web'
import { BACKGROUND_HEADERS } from '../../../desktop/ground/background-headers.ts'
import { upTo } from '../../../desktop/ground/up-to.ts'
import { serverKey } from '../../../desktop/places/places-together/listed-bots.ts'
import { Answer, type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

/** Longer than any place takes a picture, or says what is in a conversation. */
const MOST_BYTES = 64 * 2 ** 20
const TOO_LONG = { otherwise: 'another place sent this page more than 64 MB in one answer' }

/** What this computer's page asks of a bot that lives in another place: the place answers as it answers its own page. */
export const rows: Rows<Place> = ({ kind, elsewhere, askSigned }) => {
  if (kind !== 'computer') return []
  return ['GET', 'POST', 'PATCH', 'DELETE'].map((method) =>
    row({
      at: `${method} /api/in-place/:place/*`,
      who: ['owner'],
      body: 'bytes',
      async answer({ path: { place = '', rest = '' }, query, headers, body, gone }) {
        const session = elsewhere?.at(place)
        // No place answers so itself.
        if (!session) return refused(511, 'nobody is signed in at that place from here')
        const isIt = (environmentId: string) => serverKey(environmentId) === place
        const answer = await askSigned({ ...session, isIt }, `/${rest}?${query}`, {
          method,
          headers: {
            'content-type': headers['content-type'] ?? 'application/json',
            // A Cloud goes to sleep whoever only listens.
            ...(headers['x-kiv-background'] && BACKGROUND_HEADERS),
          },
          ...(body.length > 0 && { body: new Uint8Array(body) }),
          signal: gone,
        }).catch(() => undefined)
        if (!answer) return refused(502, 'that place doesn’t answer')
        // The page would hold all of it. What changes it hears for as long as it listens.
        const most = rest === 'api/events' ? Number.POSITIVE_INFINITY : MOST_BYTES
        return new Answer({
          status: answer.status,
          headers: {
            'content-type': answer.headers.get('content-type') ?? 'application/json',
            'cache-control': 'no-store',
            // Opened as a page, it would be one of this computer's own.
            'content-security-policy': 'sandbox',
            'x-content-type-options': 'nosniff',
          },
          body: answer.body ? Readable.from(upTo(most, answer.body as ReadableStream<Uint8Array>, TOO_LONG)) : '',
        })
      },
    }),
  )
}
