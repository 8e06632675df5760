import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import { entry } from '../../workspace/usable.ts'
import type { Note } from '../../workspace/workspace.ts'
import type { Place } from '../place.ts'

const texts = v.optional(v.array(v.string()), [])
const memory = v.object({
  v: v.literal(1),
  bot: v.optional(v.string()),
  files: v.optional(v.array(v.object({ path: v.string(), text: v.string() })), []),
  journal: v.optional(v.array(entry), []),
  about: v.optional(v.object({ learned: texts, removed: texts }), { learned: [], removed: [] }),
  teams: v.optional(v.array(v.object({ section: v.string(), context: texts, memory: texts })), []),
})
const NOTE_LENGTH = 100_000
const LEARNED = 500

/** What the bots remember, for another place to add to what they remember there. Nothing is lost, and nothing doubles. */
export const rows: Rows<Place> = ({ workspace: { bots, notes, journal, learned, teamNotes, store } }) => {
  function mergeOfBot(bot: string, { files, journal: entries }: v.InferOutput<typeof memory>) {
    const fresh = entries.filter(({ id }) => !journal(bot).get(id))
    for (const entry of fresh) journal(bot).add(entry)
    const merged = files
      .map(({ path, text }) => ({ id: path, text: withLines(notes(bot).get(path)?.text ?? '', text) }))
      .filter(({ id, text }) => notes(bot).get(id)?.text !== text)
    // One that is longer was written in years. It would be lost, and so would whatever is changed in it on either side.
    const given = new Map(files.map(({ path, text }) => [path, text.length]))
    const fits = ({ id, text }: Note) => {
      const longest = Math.max(given.get(id) ?? 0, notes(bot).get(id)?.text.length ?? 0)
      return text.length <= NOTE_LENGTH + (longest > NOTE_LENGTH ? longest : 0)
    }
    const [kept, tooLong] = [merged.filter(fits), merged.filter((note) => !fits(note))]
    for (const note of kept) notes(bot).put(note)
    return { files: kept.length, journal: fresh.length, failed: tooLong.map(({ id }) => id) }
  }

  function mergeShared({ about, teams }: v.InferOutput<typeof memory>) {
    for (const id of about.removed) learned.put({ id, removed: true })
    const fresh = about.learned.filter((id) => !learned.get(id))
    // What the person took out needs no room: in years, it would come to leave none for what the bots know.
    const room = Math.max(0, LEARNED - learned.all().filter(({ removed }) => !removed).length)
    for (const id of fresh.slice(0, room)) learned.put({ id })
    for (const { section: id, context, memory } of teams) {
      const mine = teamNotes.get(id)
      teamNotes.put({ id, context: union(mine?.context, context), memory: union(mine?.memory, memory) })
    }
    return { about: Math.min(fresh.length, room), teams: teams.length, failed: fresh.slice(room) }
  }

  return [
    row({
      at: 'GET /api/cloud-send/memory',
      who: ['owner'],
      answer({ query }) {
        const bot = query.get('bot')
        if (bot !== null) {
          const files = notes(bot).all()
          return {
            v: 1,
            files: files.map(({ id: path, text }) => ({ path, text })),
            // All of it: whoever takes it replaces what is here some day.
            journal: journal(bot).newest(Number.MAX_SAFE_INTEGER),
          }
        }
        const facts = Map.groupBy(learned.all(), ({ removed }) => removed === true)
        const [kept, removed] = [false, true].map((gone) => (facts.get(gone) ?? []).map(({ id }) => id))
        const teams = teamNotes.all().map(({ id: section, ...lines }) => ({ section, ...lines }))
        return { v: 1, about: { learned: kept, removed }, teams }
      },
    }),
    row({
      at: 'POST /api/cloud-send/memory',
      who: ['owner'],
      body: memory,
      answer({ body }) {
        const { bot } = body
        if (bot === undefined) return store.atOnce(() => mergeShared(body))
        return bots.get(bot) ? store.atOnce(() => mergeOfBot(bot, body)) : refused(404, 'there is no such bot')
      },
    }),
  ]
}

const union = (known: readonly string[] = [], more: readonly string[]) => [...new Set([...known, ...more])]

/** Adds the lines that a text lacks. */
function withLines(text: string, more: string) {
  const known = new Set(text.split('\n'))
  const lacking = more.split('\n').filter((line) => !known.has(line))
  return [...(text ? [text] : []), ...lacking].join('\n')
}
