import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import { cleaner, lenient } from '../../../ground/forms.ts'
import { oncePerPass } from '../once-per-pass.ts'
import { CloudSendError, refusedError } from '../outcome.ts'
import type { Carry, Pass } from '../pass.ts'

const DESCRIPTION_MAX = 1_024
const SOURCE_MAX = 2_000

const skill = v.object({
  name: v.string(),
  description: lenient(v.string()),
  source: lenient(v.string()),
  enabled: lenient(v.boolean()),
})
type Skill = v.InferOutput<typeof skill>
const skills = v.fallback(v.object({ skills: listOf(skill, Number.POSITIVE_INFINITY) }), { skills: [] })
const readSkills = (body: unknown) => new Map(v.parse(skills, body).skills.map((one) => [one.name, one]))
const readText = cleaner(v.object({ text: v.string() }))

const skillsHere = oncePerPass(async ({ source }, bot) => readSkills(await source.json(skillsRoute(bot))))

/** A bot's own skill. One whose switch alone changed is only switched. */
export const sendSkill: Carry = async (pass, { key, parts }) => {
  const [, bot = '', name = ''] = key.split(':')
  const isThere = pass.there.has(key)
  if (isThere && parts?.length === 1 && parts[0] === 'on') {
    const enabled = (await skillsHere(pass, bot)).get(name)?.enabled === true
    pass.begin(key, parts)
    const answer = await pass.session.call('PATCH', skillRoute(bot, name), { enabled })
    if (!answer.ok) throw refusedError('refused', answer, 'My Cloud could not switch this skill.')
    pass.done(key, { parts })
  } else {
    if (!pass.botsThere.has(bot)) throw new CloudSendError('no_bot', 'Its bot is not on My Cloud.')
    await installSkill(pass, key, isThere)
    pass.done(key)
  }
  pass.result.skills += 1
}

/** Installs this computer's skill at the Cloud. What it takes the place of is put back when it is refused. */
export async function installSkill(pass: Pass, key: string, replace = false) {
  const { source, session } = pass
  const [, bot = '', name = ''] = key.split(':')
  const install = (one: Skill, text: string) =>
    session.call('POST', `/api/bots/${bot}/skill-template`, template(one, text))

  const mine = (await skillsHere(pass, bot)).get(name)
  if (!mine) throw new CloudSendError('gone', 'This skill is no longer on this computer.')
  const text = readText(await source.json(skillRoute(bot, name)))?.text
  if (text === undefined) throw new CloudSendError('local', 'The skill could not be read on this computer.')
  const old = replace ? await skillThere(pass, bot, name) : undefined

  pass.begin(key)
  if (old) {
    const removed = await session.call('DELETE', skillRoute(bot, name))
    if (!removed.ok) throw refusedError('refused', removed, 'My Cloud could not replace this skill.')
  }
  const answer = await install(mine, text)
  if (answer.ok) return
  if (old) await install(old.skill, old.text).catch(() => undefined)
  throw refusedError('refused', answer, 'My Cloud could not add this skill.')
}

/** The Cloud's own copy, whole. */
async function skillThere({ session }: Pass, bot: string, name: string) {
  const listing = await session.call('GET', skillsRoute(bot))
  const answer = await session.call('GET', skillRoute(bot, name))
  const skill = readSkills(listing.body).get(name)
  const text = answer.ok ? readText(answer.body)?.text : undefined
  if (skill && text !== undefined) return { skill, text }
  const left = "My Cloud's copy of this skill could not be read, so it was left as it is."
  throw refusedError('refused', answer, left)
}

const template = ({ name, description = '', source = '', enabled = false }: Skill, text: string) => ({
  name,
  description: description.slice(0, DESCRIPTION_MAX),
  warnings: [],
  source: source.trim() ? source.slice(0, SOURCE_MAX) : 'this computer',
  text,
  enabled,
})

const skillsRoute = (bot: string) => `/api/bots/${bot}/skills`
const skillRoute = (bot: string, name: string) => `${skillsRoute(bot)}/${name}`
