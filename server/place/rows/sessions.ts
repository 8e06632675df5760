import type { IncomingHttpHeaders } from 'node:http'
import * as v from 'valibot'
import { isWithin } from '../../../desktop/ground/clock.ts'
import { answered, type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'
import { newCode, renewedCookie, sessionCookie } from '../sessions.ts'
import { LENDING } from './identity.ts'

const DAY_MS = 86_400_000
const label = v.pipe(v.string(), v.maxLength(120))

export const rows: Rows<Place> = (place) => {
  const { kind, name, identity, sessions, sharedWith, random, clock, workspace, runsFile, control } = place
  /** A server of the person's own takes their computers unless they said no. */
  const lending = () => (control.state().lendingOff ? { lendingOff: true } : { lending: LENDING })
  /** Its pages then show what whoever works on the app needs. */
  const world = runsFile !== undefined && { development: true }
  /** By session. The desktop asks every minute, and would write a new one down each time. */
  const renewedAt = new Map<string, number>()
  const renewed = (id: string, headers: IncomingHttpHeaders): Record<string, string> => {
    const isDue = !isWithin(DAY_MS, renewedAt.get(id) ?? Number.NEGATIVE_INFINITY, clock.now())
    const cookie = kind === 'server' && isDue && renewedCookie(place, headers)
    if (!cookie) return {}
    renewedAt.set(id, clock.now())
    return { 'set-cookie': cookie }
  }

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
      answer({ caller, headers }) {
        const session = caller.id && sessions.get(caller.id)
        if (!session)
          return { kind: 'loopback', environmentId: identity(), damagedFile: workspace.store.damagedFile(), ...world }
        const isOwner = session.role === 'owner'
        const own = isOwner && kind !== 'team' && sharedWith() === 0
        const said = {
          kind: 'session',
          id: session.id,
          scopes: isOwner ? ['admin', 'client'] : ['client'],
          expiresAt: session.expiresAt,
          environmentId: identity(),
          own,
          ...(kind === 'cloud' && { cloudHome: true }),
          ...(kind === 'team' && { team: { name } }),
          ...(kind === 'server' && own && lending()),
          ...world,
        }
        return answered(said, { headers: renewed(session.id, headers) })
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
