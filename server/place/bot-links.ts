import * as v from 'valibot'
import { placeKey } from '../../desktop/ground/place-key.ts'
import { TOKEN_PREFIXES } from '../../desktop/ground/token-forms.ts'
import type { Clock } from '../clock.ts'
import { digest } from '../digest.ts'
import type { Random } from '../random.ts'
import type { Named, Store } from '../workspace/store.ts'
import type { AskSigned } from './signed-requests.ts'

const INVITE_LASTS_MS = 5 * 60_000
const CALL_EVERY_MS = 30_000
/** Longer than a Cloud takes to wake. */
const ANSWERS_MS = 120_000
const BACKGROUND = { 'x-kiv-background': '1' }

type PairedKind = 'computer' | 'server'

/** A place whose bots may send work here, known by its identity. */
interface Guest extends Named {
  readonly name: string
  readonly kind: PairedKind
  readonly digest: string
  readonly commands?: boolean
}
/** A pairing that one server may use once. Its id is its digest. */
interface Invite extends Named {
  readonly computer: { readonly id: string; readonly name: string }
  readonly until: number
}

/** A place that this one sends work to and asks for work. My Cloud's key is "cloud". */
export interface Link extends Named {
  readonly origin: string
  readonly token: string
  readonly peer: { readonly id: string; readonly name: string }
  readonly account?: string | undefined
  readonly via?: 'tunnel' | undefined
  /** Its tunnel is down: nothing may go there. */
  readonly held?: boolean
  /** It doesn't take the token any more. */
  readonly needsPairing?: boolean
  /** Somebody else answers at its address. */
  readonly changed?: boolean
  readonly answeredAt?: number | undefined
  /** It sleeps, and is left alone. */
  readonly parkedAt?: number | undefined
  /** When it said so itself. */
  readonly cloudAsleepAt?: number | undefined
  /** Its bots may run commands here. */
  readonly commands?: boolean
}
/** A link that is over here, and whose Cloud has yet to hear of it. Its id is the Cloud's address. */
interface Ended extends Named {
  readonly token: string
}

const paired = v.object({ token: v.string(), place: v.object({ id: v.string(), name: v.string() }) })
const answered = v.object({ place: v.object({ id: v.string() }) })

/** The links between the bots of this place and those of others: those that came here, and those that it keeps up. */
export function createBotLinks({
  store,
  clock,
  random,
  fetch,
  askSigned,
  identity,
  name,
}: {
  store: Store
  clock: Clock
  random: Random
  fetch: typeof globalThis.fetch
  askSigned: AskSigned
  identity: () => string
  name: string
}) {
  const guests = store.records<Guest>('link-guest')
  const invites = store.records<Invite>('link-invite')
  const links = store.records<Link>('link')
  const ended = store.records<Ended>('link-ended')
  const place = () => ({ id: identity(), name })
  let callOff = () => {}

  function admit(kind: PairedKind, computer: Invite['computer']) {
    const token = TOKEN_PREFIXES.link + random.secret()
    guests.put({ ...computer, kind, digest: digest(token) })
    return { token, place: place() }
  }

  const ask = (origin: string, path: string, init: RequestInit & { token?: string } = {}) =>
    fetch(origin + path, {
      redirect: 'error',
      signal: AbortSignal.timeout(ANSWERS_MS),
      ...init,
      headers: { ...BACKGROUND, ...(init.token && { authorization: `Bearer ${init.token}` }) },
    })

  /** Asks every place that may be asked whether it still takes this one's work. */
  async function call({ id, origin, token, peer }: Link) {
    const isIt = (environmentId: string) => environmentId === peer.id
    const answer = await askSigned({ origin, token, isIt }, '/api/bot-link/call', {
      headers: BACKGROUND,
      signal: AbortSignal.timeout(ANSWERS_MS),
    })
    const now = clock.now()
    if (answer.headers.get('x-kiv-cloud-power') === 'asleep') links.change(id, { parkedAt: now, cloudAsleepAt: now })
    if (answer.status === 401) links.change(id, { needsPairing: true })
    if (!answer.ok) return
    const { place } = v.parse(answered, await read(answer))
    links.change(id, place.id === peer.id ? { answeredAt: now } : { changed: true })
  }

  function begin() {
    callOff()
    if (!links.all().length) return
    callOff = clock.after(CALL_EVERY_MS, () => {
      for (const link of links.all())
        if (!link.held && !link.parkedAt && !link.needsPairing && !link.changed) call(link).catch(() => {})
      begin()
    })
  }

  async function tellEnd(origin: string, token: string) {
    const told = await ask(origin, '/api/bot-link/call', { method: 'DELETE', token }).catch(() => undefined)
    if (told?.ok || told?.status === 401) ended.remove(origin)
  }

  return {
    begin,
    rest: () => callOff(),
    place,
    links: links.all,
    link: links.get,
    ended: () => ended.all().map(({ id }) => id),

    /** Lets a place send work here, from the moment that it uses what this gives. */
    admit,
    invite(computer: Invite['computer']) {
      const invite = random.secret()
      invites.put({ id: digest(invite), computer, until: clock.now() + INVITE_LASTS_MS })
      return { invite, place: place() }
    },
    /** Nothing for an invitation that was used, is too old, or was for somebody else. */
    useInvite(invite: string, computer: string) {
      const found = invites.get(digest(invite))
      if (!found) return undefined
      invites.remove(found.id)
      return found.until > clock.now() && found.computer.id === computer ? admit('server', found.computer) : undefined
    },
    forget(computer: string) {
      for (const { id, computer: invited } of invites.all()) if (invited.id === computer) invites.remove(id)
      return guests.remove(computer)
    },
    guestOf: (token: string) => guests.all().find((guest) => guest.digest === digest(token)),

    keep(link: Link) {
      links.put(link)
      ended.remove(link.origin)
      begin()
    },
    /** Takes an invitation to My Cloud, and answers whether that let this place in. */
    async accept({ invite, ...link }: Omit<Link, 'id' | 'token'> & { invite: string }): Promise<boolean> {
      const body = JSON.stringify({ invite, computer: identity() })
      const answer = await ask(link.origin, '/api/bot-link/invited', { method: 'POST', body })
      if (!answer.ok) return false
      links.put({ ...link, id: 'cloud', token: v.parse(paired, await read(answer)).token })
      begin()
      return true
    },
    change: links.change,
    /** My Cloud hears of it from here, unless it sleeps; a server is told by the desktop. */
    end(id: string) {
      const link = links.get(id)
      links.remove(id)
      if (id !== 'cloud' || !link) return
      ended.put({ id: link.origin, token: link.token })
      if (!link.parkedAt) void tellEnd(link.origin, link.token)
    },
    /** What the desktop heard of My Cloud's sleep. A word older than My Cloud's own counts for nothing. */
    hear(word: 'asleep' | 'awake', origin: string, heardAt: number) {
      const owed = ended.get(origin)
      if (owed && word === 'awake') void tellEnd(origin, owed.token)
      const link = links.get('cloud')
      if (link?.origin !== origin) return
      if (word === 'asleep' && heardAt > (link.answeredAt ?? 0)) links.change('cloud', { parkedAt: clock.now() })
      if (word === 'awake' && heardAt > (link.parkedAt ?? 0)) links.change('cloud', { parkedAt: undefined })
    },

    /** Whose bots may run commands here: the places that came, and My Cloud. */
    commands() {
      const cloud = links.get('cloud')
      return [
        ...guests.all().map(({ id, kind, commands = false }) => ({ id, kind, on: commands })),
        ...(cloud ? [{ id: cloud.peer.id, kind: 'cloud', on: cloud.commands ?? false }] : []),
      ]
    },
    allowCommands(peer: string, on: boolean): boolean {
      const guest = guests.all().find(({ id }) => placeKey(id) === peer)
      if (guest) guests.change(guest.id, { commands: on })
      const cloud = links.get('cloud')
      const isCloud = cloud !== undefined && placeKey(cloud.peer.id) === peer
      if (isCloud) links.change('cloud', { commands: on })
      return isCloud || guest !== undefined
    },
  }
}

/** Whoever stands in for a place can send without end. */
async function read(answer: Response): Promise<unknown> {
  // Few people have such a place, and the server starts sooner without it.
  const { readJson } = await import('../../desktop/ground/requests.ts')
  const told = await readJson(answer)
  return typeof told === 'string' ? undefined : told.json
}
