import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { isKeySection } from '../../workspace/connections.ts'
import type { Place } from '../place.ts'

/** What the places of a person can do together; the app asks before it offers any of it. */
const FEATURES = { allPlaces: true, placesWorkTogether: true, moveBetweenPlaces: true }

const change = v.looseObject({
  profile: v.optional(
    v.partial(v.object({ name: v.string(), email: v.string(), aboutMe: v.string(), avatarUrl: v.string() })),
  ),
  language: v.optional(v.string()),
  privacy: v.optional(v.record(v.string(), v.boolean())),
  onboarding: v.optional(v.looseObject({ completedAt: v.optional(v.string()), version: v.optional(v.number()) })),
})

export const rows: Rows<Place> = ({ kind, control, connectedApps, workspace }) => {
  const { settings, connections, bots, chats } = workspace
  const features = () => ({ ...FEATURES, sharedComputers: control.state().sharedComputers })
  const config = () => ({ profile: {}, ...settings.read(), features: features() })
  /** What may stand in a report that everybody reads. */
  const summary = () => ({
    privacy: settings.read().privacy,
    bots: bots.all().length,
    chats: chats.all().length,
    keys: connections.all().length,
  })
  return [
    row({
      at: 'GET /api/config',
      who: 'anybody',
      answer({ caller: { role } }) {
        if (role === 'owner') return config()
        return kind === 'computer' ? summary() : refused(role === 'nobody' ? 401 : 403, 'this isn’t yours to see')
      },
    }),
    row({
      at: 'PATCH /api/config',
      who: ['owner'],
      body: change,
      answer({ body }) {
        const { profile = {}, privacy = {} } = settings.read() as { profile?: object; privacy?: object }
        const [keys, fields] = [true, false].map((are) =>
          Object.entries(body).filter(([name]) => isKeySection(name) === are),
        )
        for (const [section, given] of keys ?? []) connections.saveKey(section, given)
        const changed = Object.fromEntries(fields ?? [])
        settings.change({
          ...changed,
          ...(body.profile && { profile: { ...profile, ...body.profile } }),
          ...(body.privacy && { privacy: { ...privacy, ...body.privacy } }),
        })
        return config()
      },
    }),
    // A key from the desktop, which mostly keeps it itself. Nothing here calls a provider with it.
    row({
      at: 'PUT /api/config',
      who: ['owner'],
      body: v.record(v.string(), v.looseObject({})),
      answer({ query, body }) {
        connectedApps?.configured(body)
        const isKeptByApp = query.get('secretStorage') === 'external'
        for (const [section, fields] of Object.entries(body))
          if (isKeySection(section)) connections.configure(section, fields, { isKeptByApp })
        return { ok: true }
      },
    }),
    row({ at: 'POST /api/config/reload', who: ['owner'], answer: () => settings.reload() }),
  ]
}
