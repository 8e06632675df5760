import * as v from 'valibot'
import { type Rows, refused, row } from '../../http.ts'
import type { Place } from '../place.ts'

const template = v.object({
  name: v.pipe(v.string(), v.nonEmpty(), v.maxLength(120)),
  description: v.optional(v.string()),
  warnings: v.optional(v.array(v.unknown())),
  source: v.optional(v.string()),
  text: v.string(),
  enabled: v.boolean(),
})
const noSkill = () => refused(404, 'the bot has no such skill')

export const rows: Rows<Place> = ({ workspace: { bots, skills } }) => [
  row({
    at: 'GET /api/bots/:id/skills',
    who: ['owner'],
    answer: ({ path: { id = '' } }) => ({
      skills: skills(id)
        .all()
        .map(({ id: name, text: _, ...skill }) => ({ name, ...skill })),
    }),
  }),
  row({
    at: 'GET /api/bots/:id/skills/:name',
    who: ['owner'],
    answer({ path: { id = '', name = '' } }) {
      const skill = skills(id).get(name)
      return skill ? { text: skill.text } : noSkill()
    },
  }),
  row({
    at: 'POST /api/bots/:id/skill-template',
    who: ['owner'],
    body: template,
    answer({ path: { id = '' }, body: { name, warnings: _, ...skill } }) {
      if (!bots.get(id)) return refused(404, 'there is no such bot')
      if (!skill.text.trim()) return refused(422, 'SKILL.md is invalid')
      skills(id).put({ id: name, ...skill })
      return { name }
    },
  }),
  row({
    at: 'PATCH /api/bots/:id/skills/:name',
    who: ['owner'],
    body: v.object({ enabled: v.boolean() }),
    answer: ({ path: { id = '', name = '' }, body }) => (skills(id).change(name, body) ? { ok: true } : noSkill()),
  }),
  row({
    at: 'DELETE /api/bots/:id/skills/:name',
    who: ['owner'],
    answer: ({ path: { id = '', name = '' } }) => (skills(id).remove(name) ? { ok: true } : noSkill()),
  }),
]
