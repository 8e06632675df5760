import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import { createNativeText } from '../../ground/words/native-text.ts'
import { createCloudMenu } from './cloud-menu.ts'
import { createCloudOffers } from './cloud-offers.ts'
import { keepApplicationMenu } from './keep-application-menu.ts'
import { createMenuAction } from './menu-action.ts'

/** The app's menu over a desktop in memory, with one saved server and My Cloud. */
function kept({ brand = () => Response.json({ source: 'default' }) as Response, platform = 'linux' as const } = {}) {
  const { shell, person, seen } = createMemoryShell()
  const words = createNativeText({ system: () => 'en-GB' })
  const asked: unknown[] = []
  const facts = {
    line: undefined as ((date: (at: number) => string) => string) | undefined,
    atLogin: false,
    localPageShown: false,
    built: 0,
    fails: undefined as Error | undefined,
  }
  const places: EnvironmentsState = {
    environments: [{ kind: 'remote', id: 'c', name: 'My Cloud', origin: 'https://cloud.example' }],
    activeId: 'local',
  }
  const run = createMenuAction({
    errorBox: (message, detail) => shell.desk.ask({ kind: 'error', message, detail, buttons: ['OK'] }),
    t: words.t,
  })
  const offers = createCloudOffers({
    possible: () => true,
    serverReady: () => true,
    request: async (path) => {
      asked.push(path)
      return brand()
    },
    onKnown: () => menu.refresh(),
  })
  const menu = keepApplicationMenu({
    desk: {
      setAppMenu(items) {
        facts.built += 1
        shell.desk.setAppMenu(items)
      },
    },
    platform,
    appName: 'Marlzelk',
    places: {
      current: () => places,
      hasThisComputer: () => true,
      async switchTo(id) {
        asked.push(id)
        if (facts.fails) throw facts.fails
      },
      forget() {},
      connectAnother() {},
      addFromClipboard() {},
    },
    isRemoteClient: () => false,
    cloudMenu: createCloudMenu({
      offers,
      savedCloud: () => places.environments[0],
      statusLine: (date) => facts.line?.(date),
      iconFor: () => undefined,
      addCloud: (source) => asked.push(source),
      run,
      words,
    }),
    cloudHome: () => undefined,
    settingsFile: {
      available: () => facts.localPageShown,
      flipped: () => seen.appMenu[0]?.items?.[0]?.enabled !== facts.localPageShown,
      open() {},
      reload() {},
    },
    loginItem: {
      available: () => true,
      chosen: () => facts.atLogin,
      choose(on) {
        if (facts.fails) throw facts.fails
        facts.atLogin = on
      },
    },
    lent: () => undefined,
    openSettings() {},
    signInToOrganization() {},
    run,
    t: words.t,
  })
  const labels = () => seen.appMenu.flatMap(({ items = [] }) => items.map(({ label }) => label))
  return { menu, offers, facts, asked, labels, person, seen }
}

test('the menu is made again for what it shows, and for nothing else', async () => {
  const { menu, facts, labels, person, seen } = kept()
  menu.cloudChanged()
  menu.cloudChanged()
  assert.equal(facts.built, 1)
  facts.line = (date) => `Free trial until ${date(Date.UTC(2026, 9, 15, 12))}`
  menu.cloudChanged()
  menu.cloudChanged()
  assert.equal(facts.built, 2)
  assert.ok(labels().includes('My Cloud — Free trial until 15 Oct'))

  menu.pageChanged()
  assert.equal(facts.built, 2)
  facts.localPageShown = true
  menu.pageChanged()
  assert.equal(facts.built, 3)

  await person.choose('open-at-login')
  assert.deepEqual([facts.atLogin, facts.built], [true, 4])
  const login = seen.appMenu[0]?.items?.find(({ id }) => id === 'open-at-login')
  assert.equal(login?.checked, true)
  facts.fails = new Error('refused')
  await person.choose('open-at-login')
  assert.deepEqual([facts.atLogin, facts.built, (await person.answer('OK')).detail], [true, 5, 'refused'])
})

test('Clouds are offered once the server says that no company put its brand on the app', async () => {
  const answers = [
    () => new Response('', { status: 503 }),
    () => new Response('no JSON'),
    () => Response.json({ source: 'default' }),
  ]
  const plain = kept({ brand: () => answers.shift()?.() ?? assert.fail('asked again') })
  // The launch asks it in its own time.
  await plain.offers.serverStarted()
  for (const offered of [false, false]) assert.equal(await plain.offers.ready(), offered)
  await plain.offers.serverStarted()
  assert.deepEqual([plain.offers.allowed(), await plain.offers.ready()], [true, true])
  assert.equal(plain.facts.built, 1)
  await plain.person.choose('add-cloud')
  assert.equal(plain.asked.at(-1), 'app_menu')

  const branded = kept({ brand: () => Response.json({ source: 'file' }) })
  assert.equal(await branded.offers.ready(), false)
  assert.ok(!branded.labels().includes('Add a Cloud…'))
})

test('an item that fails tells the person why', async () => {
  const { menu, facts, person } = kept()
  menu.refresh()
  const notSaved = Object.assign(new Error('EROFS'), { code: 'environments-save-failed' })
  const cases: [Error, string][] = [
    [new Error('The server is away.'), 'The server is away.'],
    [notSaved, 'The list of places could not be saved. It is as it was before.'],
  ]
  for (const [failure, detail] of cases) {
    facts.fails = failure
    await person.choose('This computer')
    assert.equal((await person.answer('OK')).detail, detail)
  }
})
