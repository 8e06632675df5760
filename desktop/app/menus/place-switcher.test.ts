import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { createMenuAction } from './menu-action.ts'
import { installPlaceSwitcher } from './place-switcher.ts'

afterEach(() => setLocalOrigin(undefined))

async function switcher() {
  const { shell, person, seen, inside, openPage } = createMemoryShell()
  setLocalOrigin('http://127.0.0.1:8799')
  const local = await openPage('http://127.0.0.1:8799/')
  const remote = await openPage('https://studio.example/')
  const sources: string[] = []
  const facts = { homeAlone: false, fails: false }
  installPlaceSwitcher({
    hub: shell.hub,
    desk: shell.desk,
    workspaceOnly: (handler) => handler,
    mainWindow: () => shell.windows.holding(local),
    platform: 'linux',
    places: {
      hasThisComputer: () => true,
      switchTo() {},
      forget() {},
      connectAnother() {},
      async switcherRows({ locals, onLocal, onNewLocal }) {
        if (facts.fails) throw new Error('no rows')
        return [
          ...locals.map(({ id, label, shown }) => ({ label, checked: shown, click: () => onLocal(id) })),
          ...(onNewLocal ? [{ label: 'New', click: onNewLocal }] : []),
        ]
      },
    },
    workspaces: {
      offered: () => [
        { id: 'first', active: true },
        { id: 'second', name: 'Studio' },
      ],
      open: async () => false,
      canMake: () => true,
    },
    homeAlone: () => facts.homeAlone,
    cloudOffers: { ready: async () => true },
    cloudMenu: (source = 'app_menu') => {
      sources.push(source)
      return { sublabels: {}, iconFor: () => undefined, onAddCloud: undefined }
    },
    run: createMenuAction({
      errorBox: (message, detail) => shell.desk.ask({ kind: 'error', message, detail, buttons: ['OK'] }),
      t: englishText.t,
    }),
    t: englishText.t,
  })
  return { local: inside(local), remote: inside(remote), person, seen, sources, facts }
}

test('the switcher offers this computer’s workspaces, and a new one to its own page alone', async () => {
  const { local, remote, person, sources } = await switcher()
  const closed = local.call('workspaces:menu', 'howto')
  await person.choose('New')
  await closed
  assert.deepEqual(local.received, [['workspaces:new-local']])

  const again = remote.call('workspaces:menu')
  await person.choose('Studio')
  await again
  assert.equal((await person.answer('OK')).detail, 'This workspace could not be opened.')
  assert.deepEqual(sources, ['app_howto', 'app_menu'])
})

test('one switcher stands open at a time, none where there is nowhere to go, and a failure leaves the next one free', async () => {
  const { local, person, seen, facts } = await switcher()
  facts.homeAlone = true
  await local.call('workspaces:menu')
  assert.equal(seen.menu, undefined)

  facts.homeAlone = false
  facts.fails = true
  await assert.rejects(local.call('workspaces:menu'), /no rows/)
  facts.fails = false
  const closed = local.call('workspaces:menu')
  await local.call('workspaces:menu')
  await person.choose('New')
  await closed
})
