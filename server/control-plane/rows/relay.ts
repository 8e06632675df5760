import { createHash } from 'node:crypto'
import * as v from 'valibot'
import { RELAY_ZONE } from '../../../desktop/ground/hosted-service.ts'
import { type Rows, row } from '../../http.ts'
import type { ControlPlane } from '../control-plane.ts'

const HOUR_MS = 3_600_000
const count = v.pipe(v.number(), v.integer(), v.minValue(0), v.maxValue(100))

/** Tokens for relays, which aren't part of this world: nobody ever shows one there. */
export const rows: Rows<ControlPlane> = ({ clock, random }) => [
  row({
    at: 'POST /v1/installations/self/relay-token',
    who: ['installation'],
    body: v.strictObject({
      appVersion: v.string(),
      devices: v.strictObject({ e2e: count, legacy: count }),
      kind: v.optional(v.picklist(['desktop', 'server'])),
    }),
    answer: ({ caller }) => ({
      token: `${random.secret()}.${random.secret()}`,
      hostId: createHash('sha256')
        .update(caller.id ?? '')
        .digest('base64url')
        .slice(0, 22),
      nodes: [1, 2].map((number) => `relay${number}.${RELAY_ZONE}`),
      expiresAt: clock.now() + 2 * HOUR_MS,
      refreshAfter: clock.now() + HOUR_MS,
    }),
  }),
]
