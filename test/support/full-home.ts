import { createHash } from 'node:crypto'
import type { OwnerSession } from '../../desktop/cloud/sessions/owner-session.ts'

type Asked = readonly [method: string, route: string, body?: unknown]

const login = { site: 'bank.test', username: 'me', bots: ['scout', 'juno'], exactHost: false }
const skill = (name: string, text: string) => ({ name, text, enabled: true })
const copy = (key: string, record: object): Asked => ['PUT', '/api/cloud-send/kind', { v: 1, key, record }]
const automation = { botId: 'scout', title: 'Daily', prompt: 'Look.', changedAt: 1 }

/** Rows with ids of their own, so that every run has the same. */
function said(threadId: string, owner: object, ids: readonly string[], more: object = {}): Asked {
  const rows = ids.map((id, at) => {
    const parent = ids[at - 1] ?? null
    return { id, kind: 'text', role: at % 2 ? 'bot' : 'user', text: `This is ${id}.`, at: 1, parent, ...more }
  })
  const task = { title: threadId, updatedAt: 1 }
  const conversation = { threadId, ...owner, task, rows, leaf: ids.at(-1) ?? null, sent: false }
  return ['POST', '/api/cloud-send/chats', { conversations: [conversation] }]
}

function file(path: string, text: string, before?: string): Asked {
  const sha256 = (one: string) => createHash('sha256').update(JSON.stringify(one)).digest('hex')
  const size = String(JSON.stringify(text).length)
  const query = new URLSearchParams({ path, size, sha256: sha256(text), offset: '0' })
  if (before !== undefined) query.set('expect', sha256(before))
  return ['POST', `/api/cloud-send/files?${query}`, text]
}

/** Something of everything that a place keeps for the person. Whatever moves is tried with it. */
const EVERYTHING: readonly Asked[] = [
  ['POST', '/api/bots', { id: 'scout', threadId: 'scout-chat', name: 'Scout', soul: 'Look around.', pinned: true }],
  ['POST', '/api/bots', { id: 'juno', threadId: 'juno-chat', name: 'Juno', title: 'Cook', alwaysAllow: ['ls'] }],
  ['POST', '/api/cloud-send/chats/attachment/face.png', 'a face'],
  ['PATCH', '/api/bots/scout', { avatarUrl: '/api/attachments/face.png' }],
  ['POST', '/api/bots/scout/skill-template', skill('maps', 'Read maps.')],
  ['POST', '/api/bots/scout/skill-template', skill('stars', 'Name stars.')],
  ['PUT', '/api/bots/scout/memory/file', { path: 'MEMORY.md', text: 'The person sails.' }],
  ['POST', '/api/cloud-send/memory', { v: 1, about: { learned: ['sails'], removed: [] }, teams: [] }],
  ['PATCH', '/api/config', { profile: { name: 'Ada', aboutMe: 'I sail.' }, language: 'en' }],
  ['POST', '/api/logins', { ...login, password: 'hush-1' }],
  ['POST', '/api/vault/secrets', { id: 's1', name: 'Key', value: 'hush-2', bots: 'all', refOnly: true }],
  ['POST', '/api/logins/1password', { token: 'ops_hush' }],
  ['PATCH', '/api/logins/1password/vaults/v1', { bots: ['juno'] }],
  ['POST', '/api/mcp/servers', { name: 'notes', url: 'https://notes.test' }],
  ['PATCH', '/api/mcp/servers/notes', { enabled: true }],
  ['PUT', '/api/cloud-connections/mcp/notes/sign-in', { refresh: 'hush-4' }],
  ['PUT', '/api/cloud-connections/email', { accounts: [{ address: 'ada@sea.test' }] }],
  ['POST', '/api/routines', { id: 'r1', botId: 'scout', title: 'Daily', prompt: 'Look.', every: 86_400_000 }],
  copy('webhook:w1', automation),
  copy('app-event:e1', automation),
  copy('imported-skill:tidy', { text: 'Tidy up.' }),
  ['POST', '/api/cloud-send/chats/attachment/map.txt', 'a map'],
  said('scout-chat', { bot: 'scout' }, ['m1', 'm2', 'm3'], { attachments: ['map.txt'] }),
  said('trip', { bot: 'scout' }, ['t1', 't2']),
  ['POST', '/api/groups', { id: 'crew', name: 'Crew', members: ['scout', 'juno'] }],
  file('workspaces/scout/notes.md', 'north'),
  file('task-workspaces/juno/t1/soup.md', 'leeks'),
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
  said('trip', { bot: 'scout' }, [`t${time}-later`]),
  said(`trip-${time}`, { bot: 'juno' }, [`n${time}`]),
  file('workspaces/scout/notes.md', `north ${time}`, time > 1 ? `north ${time - 1}` : 'north'),
]

/** A bot with everything that belongs to one, and news for those that were there. */
const NEWCOMER: readonly Asked[] = [
  ['POST', '/api/bots', { id: 'kiwi', threadId: 'kiwi-chat', name: 'Kiwi', soul: 'Look for fruit.', pinned: true }],
  ['POST', '/api/cloud-send/chats/attachment/kiwi.png', 'a kiwi'],
  ['PATCH', '/api/bots/kiwi', { avatarUrl: '/api/attachments/kiwi.png' }],
  [
    'POST',
    '/api/bots/kiwi/skill-template',
    { ...skill('fruit', 'Name fruit.'), description: '', source: 'this computer' },
  ],
  ['PUT', '/api/bots/kiwi/memory/file', { path: 'MEMORY.md', text: 'The person likes pears.' }],
  ['POST', '/api/routines', { id: 'fruit', botId: 'kiwi', title: 'Fruit', prompt: 'Look.', every: 86_400_000 }],
  ['POST', '/api/routines', { id: 'old', botId: 'scout', title: 'New for Scout', prompt: 'Look.', every: 86_400_000 }],
  [
    'POST',
    '/api/bots/scout/skill-template',
    { ...skill('knots', 'Tie knots.'), description: '', source: 'this computer' },
  ],
  ['PATCH', '/api/bots/juno', { title: 'Captain' }],
  said('kiwi-chat', { bot: 'kiwi' }, ['k1', 'k2']),
  said('orchard', { bot: 'kiwi' }, ['o1', 'o2'], { attachments: ['kiwi.png'] }),
  file('workspaces/kiwi/pears.md', 'ripe'),
]

export const fillHome = (place: OwnerSession) => askAll(place, EVERYTHING)
export const addNewcomer = (place: OwnerSession) => askAll(place, NEWCOMER)
export const changeHome = (place: OwnerSession, time = 1) => askAll(place, later(time))

async function askAll(place: OwnerSession, asked: readonly Asked[]) {
  for (const [method, route, body] of asked) {
    const { ok, status, body: said } = await place.call(method, route, body)
    if (!ok) throw new Error(`${method} ${route}: ${status} ${JSON.stringify(said)}`)
  }
}
