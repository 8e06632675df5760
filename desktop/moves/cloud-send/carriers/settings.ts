import * as v from 'valibot'
import { lenient } from '../../../ground/forms.ts'
import { refusedError } from '../outcome.ts'
import type { Carry } from '../pass.ts'

const PROFILE_FIELDS = { name: 'name', email: 'email', about: 'aboutMe' } as const
const isProfilePart = (part: string): part is keyof typeof PROFILE_FIELDS => Object.hasOwn(PROFILE_FIELDS, part)
const WHOLE = [...Object.keys(PROFILE_FIELDS), 'value']

const text = lenient(v.string())
const profile = v.fallback(v.object({ name: text, email: text, aboutMe: text }), {})
const config = v.fallback(v.object({ profile, language: text }), { profile: {} })

/** The person's profile, part by part, or their language. One that isn't chosen here keeps waiting. */
export const sendSetting: Carry = async (pass, { key, label, parts = WHOLE }) => {
  const { profile, language } = v.parse(config, await pass.source.json('/api/config'))
  const names = parts.filter(isProfilePart).map((part) => PROFILE_FIELDS[part])
  const changes = new Map<string, object>([
    // JSON leaves out what this computer has no text for.
    ['setting:profile', { profile: Object.fromEntries(names.map((name) => [name, profile[name]])) }],
    ...(language === undefined ? [] : [['setting:language', { language }] as const]),
  ])
  const change = changes.get(key)
  if (!change) return
  pass.begin(key, parts)
  const answer = await pass.session.call('PATCH', '/api/config', change)
  if (!answer.ok) throw refusedError('refused', answer, 'My Cloud could not save this setting.')
  pass.done(key, { parts })
  pass.result.settings.push(label)
}
