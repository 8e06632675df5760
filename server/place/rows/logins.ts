import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { id } from '../../id.ts'
import type { Place } from '../place.ts'

/** The bots that may use it. */
const choice = v.union([v.literal('all'), v.array(id)])
const site = v.pipe(v.string(), v.regex(/^[^|\s]{1,253}$/))
const login = v.object({
  site,
  username: v.pipe(v.string(), v.maxLength(512)),
  password: v.string(),
  totp: v.optional(v.string()),
  bots: choice,
  exactHost: v.boolean(),
})
const secret = v.object({
  id: v.optional(id),
  name: v.pipe(v.string(), v.nonEmpty()),
  value: v.string(),
  bots: choice,
  source: v.optional(v.unknown()),
  refOnly: v.optional(v.boolean()),
})
const items = v.object({
  items: v.record(v.pipe(v.string(), v.regex(/^[\w-]{1,128}:[\w-]{1,128}$/)), choice),
  /** The choices of all other items stay. */
  keep: v.optional(v.boolean()),
})
const TOKEN = /^ops_\w+$/

/** What bots sign in with, and which of them may. Nothing here tells a secret again. */
export const rows: Rows<Place> = ({ workspace: { logins, secrets, onePassword }, clock, random }) => [
  row({
    at: 'POST /api/logins',
    who: ['owner'],
    body: login,
    answer({ body }) {
      const known = logins
        .all()
        .find(
          ({ site, username, exactHost }) =>
            site === body.site &&
            String(username).toLowerCase() === body.username.toLowerCase() &&
            exactHost === body.exactHost,
        )
      const { id } = logins.put({ ...body, id: known?.id ?? random.id(), changedAt: clock.now() })
      return { id }
    },
  }),
  row({
    at: 'POST /api/vault/secrets',
    who: ['owner'],
    body: secret,
    answer: ({ body }) => ({
      id: secrets.put({ ...body, id: body.id ?? random.id(), changedAt: clock.now() }).id,
    }),
  }),
  row({
    at: 'POST /api/logins/1password',
    who: ['owner'],
    body: v.object({ token: v.string() }),
    answer({ body: { token } }) {
      if (!TOKEN.test(token)) return refused(400, 'That is not a whole 1Password service account token.')
      onePassword.set({ token, changedAt: clock.now() })
      return { ok: true }
    },
  }),
  row({
    at: 'PATCH /api/logins/1password/vaults/:vault',
    who: ['owner'],
    body: v.object({ bots: choice }),
    answer({ path: { vault = '' }, body: { bots } }) {
      const { token, grants } = onePassword.get()
      if (!token) return refused(409, '1Password is not connected')
      onePassword.set({ grants: { ...grants, [vault]: bots } })
      return { ok: true }
    },
  }),
  row({
    at: 'PUT /api/logins/1password/items',
    who: ['owner'],
    body: items,
    answer({ body: { items, keep } }) {
      onePassword.set({ itemGrants: keep ? { ...onePassword.get().itemGrants, ...items } : items })
      return { ok: true }
    },
  }),
  row({
    at: 'DELETE /api/logins/1password',
    who: ['owner'],
    answer() {
      onePassword.set({ token: undefined, grants: undefined })
      return { ok: true }
    },
  }),
]
