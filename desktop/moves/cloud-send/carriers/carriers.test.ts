import assert from 'node:assert/strict'
import { readFileSync, statSync } from 'node:fs'
import { type TestContext, test } from 'node:test'
import type { RunningPlace } from '../../../../server/machine.ts'
import { contentOf } from '../../../../server/workspace/content.ts'
import { sendBetween } from '../../../../test/support/send-between.ts'
import type { OwnerSession } from '../../../cloud/sessions/owner-session.ts'
import { ITEM_CARRIERS } from './carriers.ts'

const none = async () => {}

/** A place with a bot, and a Cloud that it sends to. */
async function withScout(t: TestContext, fields: object = {}) {
  const two = await sendBetween(t, {
    rows: ITEM_CARRIERS,
    connections: async () => 'MacBook',
    memory: none,
    files: none,
    chats: none,
    conversationSettings: none,
    chatsWaiting: async () => 0,
  })
  await two.here.call('POST', '/api/bots', { id: 'scout', name: 'Scout', ...fields })
  const send = async (reason = 'move') => (await (await two.start()).send({ reason })).result
  return { ...two, send }
}
const kept = ({ dataDir }: RunningPlace, key: string) => Object(contentOf(dataDir).records[key])
const skill = (place: OwnerSession, name: string, text: string, enabled = true) =>
  place.call('POST', '/api/bots/scout/skill-template', { name, text, enabled })
/** What a place was asked to change of late. */
function changes({ asked }: RunningPlace, since = 0) {
  const requests = asked().slice(since)
  const changing = requests.filter(({ method, url }) => method !== 'GET' && !url.includes('/api/auth/'))
  return changing.map(({ method, url }) => `${method} ${new URL(url, 'http://server').pathname}`)
}

test('a bot arrives beside one of its name, with its skills, and with logins that open to no other bot', async (t) => {
  const { here, there, to, file, send } = await withScout(t)
  await there.call('POST', '/api/bots', { id: 'theirs', name: ' scout ' })
  await skill(here, 'maps', 'Read maps.')
  const bots = ['scout', 'gone']
  await here.call('POST', '/api/logins', { site: 'a.test', username: 'me', password: 'hush-1', bots, exactHost: false })
  await here.call('POST', '/api/vault/secrets', { id: 's1', name: 'Key', value: 'hush-2', bots: 'all', refOnly: true })

  const result = await send()
  assert.deepEqual(result.failed, [])
  assert.deepEqual([result.bots.includes('Scout'), result.skills, result.logins, result.secrets], [true, 1, 1, 1])
  assert.deepEqual(result.notes, [{ kind: 'narrowed', login: 'a.test' }])
  assert.equal(kept(to, 'bot scout').name, 'Scout (MacBook)')
  assert.equal(kept(to, 'skill:scout maps').text, 'Read maps.')
  assert.partialDeepStrictEqual(kept(to, 'secret s1'), { value: 'hush-2', bots: 'all', refOnly: true })
  const login = Object.entries(contentOf(to.dataDir).records).find(([key]) => key.startsWith('login '))?.[1]
  assert.partialDeepStrictEqual(login, { password: 'hush-1', bots: ['scout'] })
  assert.equal(statSync(file).mode & 0o777, 0o600)
  assert.doesNotMatch(readFileSync(file, 'utf8'), /hush/)

  // A new name here goes as it is, and nothing else goes again.
  await here.call('PATCH', '/api/bots/scout', { name: 'Ranger' })
  const since = to.asked().length
  assert.deepEqual((await send()).updatedBots, ['Ranger'])
  assert.equal(kept(to, 'bot scout').name, 'Ranger')
  assert.deepEqual(changes(to, since), ['PATCH /api/bots/scout'])
})

test('a bot that was made as the app was killed is made once, and gets all its fields', async (t) => {
  const { there, to, file, start, send } = await withScout(t, { soul: 'Look around.', pinned: true })
  await there.call('POST', '/api/bots', { id: 'theirs', name: 'Scout' })
  to.wish({ wishes: [{ at: 'POST /api/bots', fate: 'lost' }] })
  await (await start()).send({ reason: 'move' }).catch(() => {})
  to.wish({})
  await send()
  assert.partialDeepStrictEqual(kept(to, 'bot scout'), { name: 'Scout (MacBook)', soul: 'Look around.', pinned: true })
  const made = changes(to).filter((request) => request === 'POST /api/bots')
  assert.equal(made.length, 3, 'its own bot, this computer’s first one, and Scout')
  assert.doesNotMatch(readFileSync(file, 'utf8'), /"creat(ing|ed)":\{"/)
})

test('a bot takes along its looks, and nothing that only this computer has', async (t) => {
  const { here, there, to, send } = await withScout(t)
  const { body } = await here.upload('/api/attachments', Buffer.from('a picture'), 'image/png')
  const picture = `/api/${(body as { path: string }).path}`
  const own = { approvalMode: 'custom', cwd: '/home/me', modelSelection: { instanceId: 'elsewhere' } }
  await here.call('PATCH', '/api/bots/scout', { color: 'red', alwaysAllow: ['ls'], avatarUrl: picture, ...own })
  const result = await send()
  assert.deepEqual(result.notes, [{ kind: 'model', bot: 'Scout' }])
  const { approvalMode, cwd, modelSelection, ...arrived } = kept(to, 'bot scout')
  assert.partialDeepStrictEqual(arrived, { color: 'red', alwaysAllow: ['ls'] })
  assert.deepEqual([approvalMode, cwd, modelSelection], [undefined, undefined, undefined])
  assert.notEqual(arrived.avatarUrl, picture)
  assert.equal(await (await there.fetch(arrived.avatarUrl)).text(), 'a picture')

  // Only a bot of the Cloud's own makes it take another name.
  await here.call('POST', '/api/bots', { id: 'twin', name: 'Scout' })
  assert.deepEqual((await send()).updatedBots, [])
  assert.equal(kept(to, 'bot twin').name, 'Scout')
})

test('a part that is refused keeps no other back; it goes again if it may pass, or once it changes here', async (t) => {
  const { here, to, send } = await withScout(t, { soul: 'old', title: 'old' })
  await send()
  const at = 'PATCH /api/bots/scout'
  const go = async (status?: number, ...nths: number[]) => {
    to.wish({ wishes: nths.map((nth) => ({ at, nth, times: 1, answer: { status: status ?? 0, body: {} } })) })
    const since = to.asked().length
    const { updatedBots, notes } = await send()
    const { title, soul } = kept(to, 'bot scout')
    return [title, soul, updatedBots.length, notes.length, changes(to, since).length]
  }
  await here.call('PATCH', '/api/bots/scout', { soul: 'new', title: 'new' })
  // Both at once, then the title, then the soul.
  assert.deepEqual(await go(503, 1, 3), ['new', 'old', 1, 1, 3])
  assert.deepEqual(await go(400, 1, 2), ['new', 'old', 0, 1, 2])
  assert.deepEqual(await go(), ['new', 'old', 0, 0, 0])
  await here.call('PATCH', '/api/bots/scout', { soul: 'newer' })
  assert.deepEqual(await go(), ['new', 'newer', 1, 0, 1])
})

test('a skill that the Cloud refuses leaves its own in place; a switch alone is only switched', async (t) => {
  const { here, to, send } = await withScout(t)
  await skill(here, 'maps', 'old')
  await send()
  await skill(here, 'maps', 'new')
  const answer = { status: 422, body: { error: 'SKILL.md is invalid' } }
  to.wish({ wishes: [{ at: 'POST /api/bots/scout/skill-template', times: 1, answer }] })
  assert.equal((await send()).failed[0]?.error, 'My Cloud said: SKILL.md is invalid')
  assert.equal(kept(to, 'skill:scout maps').text, 'old')
  assert.equal((await send()).skills, 1)
  assert.equal(kept(to, 'skill:scout maps').text, 'new')

  await here.call('PATCH', '/api/bots/scout/skills/maps', { enabled: false })
  const since = to.asked().length
  await send()
  assert.deepEqual(changes(to, since), ['PATCH /api/bots/scout/skills/maps'])
  assert.equal(kept(to, 'skill:scout maps').enabled, false)

  // Killed right after it was taken away, it is back after the next start.
  await skill(here, 'maps', 'newest')
  to.wish({ wishes: [{ at: 'POST /api/bots/scout/skill-template', answer: { proxy: 502 } }] })
  await send()
  to.wish({})
  await send()
  assert.equal(kept(to, 'skill:scout maps').text, 'newest')
})

test('a login follows its bots as they arrive, and never over one that the person changed on the Cloud', async (t) => {
  const { here, there, to, clock, send } = await withScout(t)
  await here.call('POST', '/api/bots', { id: 'late', name: 'Late' })
  const login = (username: string) => ({
    ...{ site: 'a.test', username, password: 'mine', bots: ['scout', 'late'], exactHost: false },
  })
  await here.call('POST', '/api/logins', login('one'))
  await here.call('POST', '/api/logins', login('two'))
  const arrived = () =>
    Object.entries(contentOf(to.dataDir).records)
      .flatMap(([key, { username, password, bots }]) => (key.startsWith('login ') ? [[username, password, bots]] : []))
      .sort()
  to.wish({ wishes: [{ at: 'POST /api/bots', nth: 3, answer: { status: 503 } }] })
  await send()
  assert.deepEqual(arrived(), [
    ['one', 'mine', ['scout']],
    ['two', 'mine', ['scout']],
  ])
  await clock.pass(1_000)
  await there.call('POST', '/api/logins', { ...login('two'), password: 'theirs', bots: 'all' })
  to.wish({})
  assert.equal((await send()).logins, 1)
  assert.deepEqual(arrived(), [
    ['one', 'mine', ['scout', 'late']],
    ['two', 'theirs', 'all'],
  ])
  assert.equal((await send()).logins, 0)
})

test('1Password opens to nobody before its choices are set, and is taken off again where they can’t be', async (t) => {
  const { here, there, to, send } = await withScout(t)
  const route = '/api/logins/1password'
  await here.call('POST', route, { token: 'ops_1' })
  await here.call('PATCH', `${route}/vaults/v1`, { bots: ['scout', 'gone'] })
  await here.call('PUT', `${route}/items`, { items: { 'v1:i1': ['scout'] } })
  const go = async (...refused: [at: string, status: number, error?: string][]) => {
    to.wish({ wishes: refused.map(([at, status, error]) => ({ at, answer: { status, body: { error } } })) })
    const since = to.asked().length
    const [failure] = (await send()).failed
    const steps = changes(to, since).flatMap((asked) => (asked.includes(route) ? [asked.replace(route, '')] : []))
    return [steps, failure?.error, failure?.final ?? false]
  }
  const [items, token, vault] = ['PUT /items', 'POST ', 'PATCH /vaults/v1']
  const notKept = 'My Cloud connected 1Password but could not keep its vaults to the same bots'
  const vaultFails = [`PATCH ${route}/vaults`, 500] as const
  assert.deepEqual(await go([`PUT ${route}/items`, 405]), [
    [items],
    'My Cloud could not keep its 1Password logins to the same bots. Update My Cloud and send again.',
    false,
  ])
  const [, error, final] = await go([`POST ${route}`, 400, '1Password did not accept the token: it may be old.'])
  assert.match(String(error), /^My Cloud's 1Password did not accept this computer's token/)
  assert.equal(final, true)
  assert.deepEqual(await go([...vaultFails]), [[items, token, vault, 'DELETE '], `${notKept}.`, false])
  assert.equal(kept(to, '1password connection').token, undefined)
  // What stands in front of My Cloud knows no vault.
  to.wish({ wishes: [{ at: `PATCH ${route}/vaults`, answer: { proxy: 404 } }] })
  assert.equal((await send()).failed[0]?.error, `${notKept}.`)
  assert.match(String((await go([...vaultFails], [`DELETE ${route}`, 500]))[1]), /, nor disconnect it again\. Disc/)
  await there.call('DELETE', route)

  assert.deepEqual(await go(), [[items, token, vault, items], undefined, false])
  assert.partialDeepStrictEqual(kept(to, '1password connection'), {
    token: 'ops_1',
    grants: { v1: ['scout'] },
    itemGrants: { 'v1:i1': ['scout'] },
  })
  assert.deepEqual((await go())[0], [])
})

test('outside a move a new bot brings its notes once, and the person’s settings go as they change', async (t) => {
  const { here, there, to, send } = await withScout(t, { pinned: true })
  const note = (path: string, text: string) => here.call('PUT', '/api/bots/scout/memory/file', { path, text })
  await note('MEMORY.md', 'Likes maps.')
  await note('people/anna.md', 'Anna draws.')
  await note('blank.md', ' ')
  await here.call('PATCH', '/api/config', { profile: { name: 'Ada', aboutMe: 'Sails' }, language: 'de' })
  await there.call('PATCH', '/api/config', { profile: { name: 'Ada L.' } })
  const { settings } = await send('button')
  assert.deepEqual(settings, ['profile', 'language'])
  const notes = Object.keys(contentOf(to.dataDir).records).filter((key) => key.startsWith('note:scout'))
  assert.deepEqual(notes, ['note:scout MEMORY.md', 'note:scout people/anna.md'])
  assert.equal(kept(to, 'bot scout').pinned, undefined)
  const { profile, language } = (await there.call('GET', '/api/config')).body as Record<string, unknown>
  assert.deepEqual([profile, language], [{ name: 'Ada L.', aboutMe: 'Sails' }, 'de'])
})
