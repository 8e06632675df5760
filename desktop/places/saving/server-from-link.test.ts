import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { withoutEnvironment } from '../environments/edits.ts'
import { createServerConnect } from '../servers/server-connect.ts'
import { createMadeUpPlaces } from '../switching/made-up-places.ts'
import { createServerFromLink } from './server-from-link.ts'

afterEach(() => setLocalOrigin(undefined))

const link = 'https://mini.example/pair#code=abcd-efgh-jkmn'

/** A computer with a link on its clipboard. */
async function linked(copied: string, taken?: string) {
  const memory = createMemoryShell()
  const { places, mainWindow, clicks, did } = await createMadeUpPlaces(memory)
  const { shell, person, web, seen } = memory
  web.reply(`https://mini.example${DESCRIPTOR}`, () => Response.json({ environmentId: 'mini', label: 'Mini' }))
  await shell.desk.clipboard.writeText(copied)
  const { connectAsking } = createServerConnect({
    fetch: shell.profiles.get().fetch,
    ownEnvironmentId: async () => undefined,
    tailnet: () => false,
    t: englishText.t,
  })
  const opened: string[] = []
  const meanwhile = { run() {} }
  const fromLink = createServerFromLink({
    places,
    desk: shell.desk,
    mainWindow,
    clicks,
    connect: connectAsking,
    async isStranger(origin) {
      meanwhile.run()
      return origin === taken
    },
    meetAnew: async () => {},
    letIn() {},
    opened: ({ id }) => opened.push(id),
    session: shell.profiles.get,
    t: englishText.t,
  })
  const last = () => places.current().environments.at(-1)
  const { cookies } = shell.profiles.get()
  const cleared = () => seen.session().cleared
  return { ...fromLink, places, clicks, person, did, last, opened, cookies, cleared, meanwhile }
}

test('a server opens at its pairing page once the person says yes, and keeps the name they gave it', async () => {
  const { addFromLink, addServerFromClipboard, places, clicks, person, did, last, opened } = await linked(link)
  const refused = addServerFromClipboard()
  const { message, detail } = await person.answer('Cancel')
  assert.deepEqual([message, detail?.split('\n')[0]], ['Connect to Mini?', 'https://mini.example'])
  assert.deepEqual([await refused, did(), clicks.turn()], [false, [], 0])

  for (const [given, kept] of [
    [undefined, 'Mini'],
    [' My  Mini ', 'My Mini'],
    ['', 'My Mini'],
  ]) {
    const added = addFromLink(link, given)
    await person.answer('Connect')
    assert.deepEqual([await added, last()?.name], [true, kept])
    assert.deepEqual([places.current().activeId, opened.pop()], [last()?.id, last()?.id])
    assert.deepEqual(did(), [`save ${last()?.id}`, 'show https://mini.example/pair#code=ABCD-EFGH-JKMN'])
  }
  assert.deepEqual([places.current().environments.length, clicks.turn()], [3, 3])
})

test('a place that goes while the person connects to a server is gone', async () => {
  const { addFromLink, places, last, person, meanwhile } = await linked(link)
  meanwhile.run = () => places.persistEnvironments(withoutEnvironment(places.current(), 'w'))
  const added = addFromLink(link)
  await person.answer('Connect')
  await added
  assert.deepEqual(
    places.current().environments.map(({ id }) => id),
    ['p', last()?.id],
  )
})

test('whoever answers in place of a server gets in by the person’s yes, but with nothing that the server knew', async () => {
  for (const taken of [undefined, 'https://mini.example']) {
    const { addFromLink, person, cookies, cleared } = await linked(link, taken)
    await cookies.set('https://mini.example', { name: 'session', value: 'ana', path: '/api', port: 443 })
    await cookies.set('https://mini.example:8443', { name: 'session', value: 'ben', port: 8443 })
    await cookies.set('https://mini.example', { name: 'common', value: 'cleo', domain: '.mini.example' })
    const added = addFromLink(link)
    await person.answer('Connect')
    assert.equal(await added, true)
    const left = (await cookies.list()).map(({ value }) => value)
    assert.deepEqual([left, cleared().length], taken ? [['ben'], 1] : [['ana', 'ben', 'cleo'], 0])
  }
})

test('a copied text that leads to no server is told of; a page hears of its link itself', async () => {
  const { addFromLink, addServerFromClipboard, person } = await linked('http://mini.example')
  const added = addServerFromClipboard()
  assert.match((await person.answer('OK')).detail ?? '', /^mini\.example is on the open internet.*\n/)
  assert.equal(await added, false)
  await assert.rejects(addFromLink('two words'), /no server’s address/)
})
