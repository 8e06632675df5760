import * as v from 'valibot'
import { answered, type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'
import { newCode, sessionCookie } from '../sessions.ts'

const label = v.pipe(v.string(), v.maxLength(120))

export const rows: Rows<Place> = (place) => {
  const { kind, identity, sessions, random, workspace } = place
  return [
    row({
      at: 'POST /api/auth/pair',
      who: 'anybody',
      body: v.object({ code: v.string(), label: v.optional(label, 'A device'), cookie: v.optional(v.boolean()) }),
      answer({ body }) {
        const signedIn = sessions.redeem(body.code, body.label)
        if (!signedIn) return refused(400, 'this code has been used or is too old')
        const { token, session } = signedIn
        const headers: Record<string, string> = body.cookie ? { 'set-cookie': sessionCookie(place, token) } : {}
        return answered({ token, session: { id: session.id }, environment: { environmentId: identity() } }, { headers })
      },
    }),
    row({
      at: 'GET /api/auth/session',
      who: ['owner', 'member'],
      answer({ caller }) {
        const session = caller.id && sessions.get(caller.id)
        if (!session) return { kind: 'loopback', environmentId: identity(), damagedFile: workspace.store.damagedFile() }
        const own = session.role === 'owner' && kind !== 'team'
        return { kind: 'session', expiresAt: session.expiresAt, environmentId: identity(), own }
      },
    }),
    row({
      at: 'POST /api/auth/pairing',
      who: ['owner'],
      body: v.object({ label: v.optional(label) }),
      answer: () => ({ code: sessions.allow(newCode(random)) }),
    }),
    row({
      at: 'GET /api/auth/sessions',
      who: ['owner'],
      answer: () => ({ sessions: sessions.all().map(({ id, label, createdAt }) => ({ id, label, createdAt })) }),
    }),
    row({
      at: 'DELETE /api/auth/sessions/:id',
      who: ['owner'],
      answer: ({ path: { id = '' } }) => (sessions.end(id) ? { ok: true } : refused(404, 'nobody is signed in so')),
    }),
    row({
      at: 'POST /api/auth/logout',
      who: ['owner', 'member', 'guest'],
      answer({ caller }) {
        if (caller.id) sessions.end(caller.id)
        return answered({ ok: true }, { headers: { 'set-cookie': sessionCookie(place, '', 0) } })
      },
    }),
  ]
}
