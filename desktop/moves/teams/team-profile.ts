import * as v from 'valibot'
import { type Clock, realClock, wait } from '../../ground/clock.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { ask, type Fetch, type Sending } from '../../ground/requests.ts'
import { oneLine } from '../../ground/saved-places/cleaning.ts'
import { reasonOf } from '../../ground/steps.ts'

const TRIES = 10
const PAUSE_MS = 1_500
const REQUEST_MS = 20_000
const NAME_MAX = 120
const PICTURE_MAX_BYTES = 10 * 2 ** 20
const PICTURE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
/** Where a server keeps a picture. Nothing else is read on this computer, or taken from the team. */
const PICTURE = /^\/api\/attachments\/[A-Za-z0-9-]+\.(png|jpg|gif|webp)$/

const text = v.fallback(v.string(), '')
const teamProfile = cleaner(v.object({ name: text, avatarUrl: text, seeded: v.fallback(v.array(v.unknown()), []) }))
/** Neither the address nor what the person tells of themself is read at all. */
const ownProfile = cleaner(v.object({ profile: v.object({ name: text, avatarUrl: text }) }))
const stored = cleaner(v.object({ path: v.string() }))
const taken = cleaner(v.object({ filled: lenient(v.array(v.picklist(['name', 'avatarUrl']))) }))

type Outcome = 'seeded' | 'nothing' | 'signed-out' | 'failed'

interface TeamProfilesNeeds {
  /** With the window's cookies. */
  readonly fetch: Fetch
  /** Asks this computer's server as its owner. Fails while there is none. */
  readonly askHere: (route: string, init?: Partial<Sending>) => Promise<Response>
  readonly clock?: Clock
  readonly log: Log
}

/**
 * Starts the person's profile in a team from the one on this computer: its name and picture fill what is empty there,
 * each once. The team keeps what was filled, so that what the person takes out stays out.
 */
export function createTeamProfiles({ fetch, askHere, clock = realClock, log }: TeamProfilesNeeds) {
  /** Teams that are done for this run, or on their way. */
  const begun = new Set<string>()

  return {
    /** The window shows this team's Cloud. */
    async opened(origin: string) {
      if (begun.has(origin)) return
      begun.add(origin)
      const outcome = await fill(origin).catch((error): Outcome => {
        log(`team profile: could not fill in from this computer (${reasonOf(error)})`)
        return 'failed'
      })
      if (outcome === 'signed-out' || outcome === 'failed') begun.delete(origin)
    },
  }

  async function fill(origin: string): Promise<Outcome> {
    const there = await lookAt(origin)
    if (typeof there === 'string') return there
    const { name, avatarUrl, seeded } = there
    const wanted = {
      name: !name.trim() && !seeded.includes('name'),
      picture: !avatarUrl && !seeded.includes('avatarUrl'),
    }
    if (!wanted.name && !wanted.picture) return 'nothing'

    const answer = await askHere('/api/config')
    const mine = answer.ok ? ownProfile(await answer.json())?.profile : undefined
    if (!answer.ok) await answer.body?.cancel()
    const ownName =
      wanted.name &&
      oneLine(mine?.name ?? '')
        .slice(0, NAME_MAX)
        .trim()
    const picture = wanted.picture && mine && (await sendPicture(origin, mine.avatarUrl))
    const offered = { ...(ownName && { name: ownName }), ...(picture && { avatarUrl: picture }) }
    if (!Object.keys(offered).length) return 'nothing'

    const put = await askTeam(origin, '/api/me', { method: 'PUT', json: { ...offered, fillEmpty: true } })
    if (!put.ok) {
      log(`team profile: ${origin} kept nothing from this computer (${put.status})`)
      return 'failed'
    }
    const { filled = [] } = taken(put.json) ?? {}
    if (filled.length) log(`team profile: ${origin} took this computer's ${filled.join(' and ')}`)
    return 'seeded'
  }

  /** The profile there, once the page has signed in. A Cloud that has none is no team's. */
  async function lookAt(origin: string) {
    for (let time = 0; time < TRIES; time += 1) {
      if (time > 0) await wait(clock, PAUSE_MS)
      const { ok, status, json } = await askTeam(origin, '/api/me')
      if (status === 404) return 'nothing'
      const profile = ok ? teamProfile(json) : undefined
      if (profile) return profile
    }
    return 'signed-out'
  }

  /** Answers where the team keeps it; nothing for what is no picture, or wasn't taken. */
  async function sendPicture(origin: string, path: string): Promise<string | undefined> {
    if (!PICTURE.test(path)) return undefined
    const answer = await askHere(path)
    const type = (answer.headers.get('content-type') ?? '').split(';')[0]?.trim().toLowerCase() ?? ''
    const isTaken = answer.ok && PICTURE_TYPES.includes(type)
    if (!isTaken || Number(answer.headers.get('content-length')) > PICTURE_MAX_BYTES) {
      await answer.body?.cancel()
      return undefined
    }
    const bytes = await answer.bytes()
    if (!bytes.length || bytes.length > PICTURE_MAX_BYTES) return undefined
    const headers = { 'content-type': type }
    const { ok, json } = await askTeam(origin, '/api/attachments', { method: 'POST', body: bytes, headers })
    const kept = `/api/attachments/${(ok && stored(json)?.path.split(/[\\/]/).at(-1)) || ''}`
    return PICTURE.test(kept) ? kept : undefined
  }

  /** As the window's own page there would. */
  async function askTeam(origin: string, route: string, { headers, ...init }: Partial<Sending> = {}) {
    const answer = await ask(origin + route, {
      fetch,
      clock,
      credentials: 'include',
      ...init,
      headers: { origin, ...Object.fromEntries(new Headers(headers)) },
      silenceMs: REQUEST_MS,
      wholeMs: REQUEST_MS,
    })
    if (answer.outcome === 'nothing') throw answer.error
    return { ok: answer.ok, status: answer.status, json: answer.outcome === 'answer' ? answer.json : undefined }
  }
}
