import * as v from 'valibot'
import { serverKey } from '../../../desktop/places/places-together/listed-bots.ts'
import { type Rows, refused, row } from '../../http.ts'
import type { Link } from '../bot-links.ts'
import type { Place } from '../place.ts'

const text = v.string()
const name = v.pipe(text, v.maxLength(120))
const about = v.object({ id: text, name })
const sleepWord = { cloud: v.picklist(['asleep', 'awake']), origin: text }

/** What the desktop changes of this computer's links. */
const change = v.union([
  v.object({
    ...{ on: v.literal(true), kind: v.literal('server'), origin: text, token: text, name, peer: about },
    ...{ environmentId: text, via: v.optional(v.literal('tunnel')) },
  }),
  v.object({ on: v.literal(true), origin: text, token: text, name, cloud: about, account: v.optional(text) }),
  v.object({ on: v.literal(false), peer: v.optional(text) }),
  v.object({ tunnel: v.picklist(['up', 'down']), peer: text }),
  v.object({ ...sleepWord, heardAt: v.number() }),
])
/** The same for the link that a server keeps to My Cloud by itself. */
const dialChange = v.union([
  v.object({ on: v.literal(true), origin: text, invite: text, name, cloud: about, account: v.optional(text) }),
  v.object({ on: v.literal(false) }),
  v.object({ ...sleepWord, heardMsAgo: v.number() }),
])
const bearer = ({ authorization = '' }) => authorization.replace(/^Bearer /, '')

/** How the bots of this place and those of others send each other work. */
export const rows: Rows<Place> = ({ botLinks, clock }) => {
  const ago = (at: number | undefined) => at && clock.now() - at

  function state() {
    const cloud = botLinks.link('cloud')
    const all = botLinks.links()
    return {
      on: all.length > 0,
      role: 'dialer',
      ...(cloud && { ...stateOf(cloud), origin: cloud.origin, account: cloud.account, peer: cloud.peer }),
      ended: botLinks.ended(),
      links: all.map((link) => ({
        ...stateOf(link),
        key: link.id.replace(/^s/, ''),
        role: 'dialer',
        kind: link.id === 'cloud' ? 'cloud' : 'server',
        origin: link.origin,
        environmentId: link.peer.id,
        via: link.via,
      })),
    }
  }
  const stateOf = ({ held = false, needsPairing = false, changed = false, parkedAt, cloudAsleepAt }: Link) => ({
    ...{ held, needsPairing, changed, asleep: parkedAt !== undefined, parkedAt, cloudAsleepAt },
  })

  function dial() {
    const link = botLinks.link('cloud')
    if (!link) return { on: false }
    const { origin, account, peer, needsPairing = false, parkedAt, answeredAt } = link
    return {
      ...{ on: true, origin, account, needsPairing, place: peer },
      online: !needsPairing && parkedAt === undefined,
      asleep: parkedAt !== undefined,
      answeredMsAgo: ago(answeredAt),
      parkedMsAgo: ago(parkedAt),
    }
  }

  return [
    row({ at: 'GET /api/bot-link', who: ['owner'], answer: state }),
    row({
      at: 'PUT /api/bot-link',
      who: ['owner'],
      body: change,
      answer({ body }) {
        if ('tunnel' in body) botLinks.change(body.peer, { held: body.tunnel === 'down' })
        else if ('heardAt' in body) botLinks.hear(body.cloud, body.origin, body.heardAt)
        else if (!body.on) for (const { id } of botLinks.links()) (body.peer ?? id) === id && botLinks.end(id)
        else if ('cloud' in body) botLinks.keep({ ...body, id: 'cloud', peer: body.cloud })
        else
          botLinks.keep({ ...body, id: serverKey(body.environmentId), peer: { ...body.peer, id: body.environmentId } })
        return state()
      },
    }),
    row({ at: 'GET /api/bot-link/dial', who: ['owner'], answer: dial }),
    row({
      at: 'PUT /api/bot-link/dial',
      who: ['owner'],
      body: dialChange,
      async answer({ body }) {
        if ('heardMsAgo' in body) botLinks.hear(body.cloud, body.origin, clock.now() - body.heardMsAgo)
        else if (!body.on) botLinks.end('cloud')
        else if (!(await botLinks.accept({ ...body, peer: body.cloud })))
          return refused(409, 'that Cloud let nobody in')
        return dial()
      },
    }),
    row({
      at: 'POST /api/bot-link/pair',
      who: ['owner'],
      body: v.object({
        computer: about,
        name,
        kind: v.optional(v.picklist(['computer', 'server']), 'computer'),
        invite: v.optional(v.boolean()),
      }),
      answer: ({ body: { computer, kind, invite } }) =>
        invite ? botLinks.invite(computer) : botLinks.admit(kind, computer),
    }),
    row({
      at: 'DELETE /api/bot-link/pair',
      who: ['owner'],
      answer: ({ query }) => ({ ok: true, forgotten: botLinks.forget(query.get('computer') ?? '') }),
    }),
    row({
      at: 'POST /api/bot-link/invited',
      who: 'anybody',
      body: v.object({ invite: text, computer: text }),
      answer: ({ body }) => botLinks.useInvite(body.invite, body.computer) ?? refused(403, 'nobody invited that place'),
    }),
    row({
      at: 'GET /api/bot-link/call',
      who: 'anybody',
      answer: ({ headers }) =>
        botLinks.guestOf(bearer(headers)) ? { place: botLinks.place() } : refused(401, 'this link is over'),
    }),
    row({
      at: 'DELETE /api/bot-link/call',
      who: 'anybody',
      answer({ headers }) {
        const guest = botLinks.guestOf(bearer(headers))
        return guest ? { ok: botLinks.forget(guest.id) } : refused(401, 'this link is over')
      },
    }),
    row({ at: 'GET /api/bot-link/commands', who: ['owner'], answer: () => ({ places: botLinks.commands() }) }),
    row({
      at: 'PUT /api/bot-link/commands',
      who: ['owner'],
      body: v.object({ peer: text, on: v.boolean() }),
      answer: ({ body: { peer, on } }) =>
        botLinks.allowCommands(peer, on) ? { ok: true } : refused(409, 'no such place is linked here'),
    }),
  ]
}
