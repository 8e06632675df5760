import type { OwnerSession } from '../../desktop/moves/cloud-sessions/owner-session.ts'

type Asked = readonly [method: string, route: string, body?: unknown]

const login = { site: 'bank.test', username: 'me', bots: ['scout', 'juno'], exactHost: false }
const skill = (name: string, text: string) => ({ name, text, enabled: true })

/** Something of everything that a place keeps for the person. Whatever moves is tried with it. */
const EVERYTHING: readonly Asked[] = [
  ['POST', '/api/bots', { id: 'scout', threadId: 'scout-chat', name: 'Scout', soul: 'Look around.', pinned: true }],
  ['POST', '/api/bots', { id: 'juno', threadId: 'juno-chat', name: 'Juno', title: 'Cook', alwaysAllow: ['ls'] }],
  ['POST', '/api/bots/scout/skill-template', skill('maps', 'Read maps.')],
  ['POST', '/api/bots/scout/skill-template', skill('stars', 'Name stars.')],
  ['PATCH', '/api/config', { profile: { name: 'Ada', aboutMe: 'I sail.' }, language: 'en' }],
  ['POST', '/api/logins', { ...login, password: 'hush-1' }],
  ['POST', '/api/vault/secrets', { id: 's1', name: 'Key', value: 'hush-2', bots: 'all', refOnly: true }],
  ['POST', '/api/logins/1password', { token: 'ops_hush' }],
  ['PATCH', '/api/logins/1password/vaults/v1', { bots: ['juno'] }],
  ['POST', '/api/routines', { id: 'r1', botId: 'scout', title: 'Daily', prompt: 'Look.', every: 86_400_000 }],
  ['PUT', '/api/cloud-send/kind', { v: 1, key: 'imported-skill:tidy', record: { text: 'Tidy up.' } }],
]

/** What the person does meanwhile, otherwise each time. */
const later = (time: number): readonly Asked[] => [
  ['PATCH', '/api/bots/scout', { soul: `Look ${time} miles far.`, color: `blue-${time}` }],
  ['PATCH', '/api/bots/juno', { name: `June ${time}` }],
  ['POST', '/api/bots', { id: `miso-${time}`, threadId: `miso-chat-${time}`, name: `Miso ${time}` }],
  ['POST', '/api/bots/scout/skill-template', skill('maps', `Read ${time} maps.`)],
  ['PATCH', '/api/bots/scout/skills/stars', { enabled: time % 2 === 0 }],
  ['PATCH', '/api/config', { profile: { aboutMe: `I sailed ${time} times.` } }],
  ['POST', '/api/logins', { ...login, password: `hush-again-${time}` }],
]

export const fillHome = (place: OwnerSession) => askAll(place, EVERYTHING)
export const changeHome = (place: OwnerSession, time = 1) => askAll(place, later(time))

async function askAll(place: OwnerSession, asked: readonly Asked[]) {
  for (const [method, route, body] of asked) {
    const { ok, status } = await place.call(method, route, body)
    if (!ok) throw new Error(`${method} ${route}: ${status}`)
  }
}
