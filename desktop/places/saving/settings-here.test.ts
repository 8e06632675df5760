import assert from 'node:assert/strict'
import { afterEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { LOCAL_ID } from '../../ground/saved-places/environments.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../../pages/senders/local-origin.ts'
import { withActive } from '../environments/edits.ts'
import { createMadeUpPlaces, LOCAL } from '../switching/made-up-places.ts'
import { createSettingsHere } from './settings-here.ts'

const cloud = { id: 'c', kind: 'remote', name: 'My Cloud', origin: 'https://cloud.example' } as const
const office = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' } as const

afterEach(() => setLocalOrigin(undefined))

async function computer() {
  const memory = createMemoryShell()
  const { places, mainWindow, clicks, page, did, note } = await createMadeUpPlaces(memory, [cloud, office])
  const facts = { canSignIn: true, isRemoteClient: false, ready: true, home: 'computer', buying: false }
  /** A click on another place, which comes while the window moves here. */
  const other = { click: () => {} }
  const settings = createSettingsHere({
    places,
    mainWindow: { ...mainWindow, create: () => assert.fail('a second window') },
    clicks,
    goTo: () => assert.fail('leaves a workspace, and waits for its work'),
    toThisComputer: () =>
      clicks.ask(LOCAL_ID, async () => {
        other.click()
        places.persistEnvironments(withActive(places.current(), LOCAL_ID))
        await page.load(`${LOCAL}/`)
      }),
    localPage: () => `${LOCAL}/`,
    serverReady: () => facts.ready,
    isRemoteClient: () => facts.isRemoteClient,
    reveal: () => void note('forward'),
    home: {
      refresh: async () => ({ kind: facts.home }),
      show: async (place) => note(`home ${place}`),
    },
    cloudAccount: {
      canSignIn: () => facts.canSignIn,
      restored: async () => {},
      origin: () => cloud.origin,
      buying: () => facts.buying,
      refresh: async () => {
        throw new Error('offline')
      },
    },
    t: englishText.t,
  })
  const show = async (place: typeof cloud | typeof office) => {
    places.persistEnvironments(withActive(places.current(), place.id))
    await page.load(place.origin)
    did()
  }
  return { ...settings, facts, other, show, did, clicks, received: memory.inside(page).received }
}

test('settings open on this computer’s page: at once when it is on screen, and else with the page', async () => {
  const { openWorkspaceSettings, openCloudEntry, openCloudAdd, facts, show, did, received } = await computer()
  await openWorkspaceSettings('mini')
  await openCloudEntry()
  assert.deepEqual(received, [
    ['workspaces:open-settings', 'mini'],
    ['app:open-settings', 'cloud'],
  ])
  assert.deepEqual(did(), [])

  await show(office)
  await openWorkspaceSettings('a&b')
  assert.deepEqual(did(), ['save local', `show ${LOCAL}/?desktop-settings=workspaces&share-computer=a%26b`])
  await show(office)
  facts.buying = true
  await openCloudEntry()
  assert.deepEqual(did(), ['save local', `show ${LOCAL}/?desktop-settings=cloud-add`])
  await show(office)
  await openCloudAdd('app_howto')
  assert.deepEqual(did(), ['forward', 'save local', `show ${LOCAL}/?desktop-settings=cloud-add-howto`])
})

test('a place that the person chose meanwhile keeps the window', async () => {
  const { openWorkspaceSettings, other, clicks, show, did } = await computer()
  await show(office)
  other.click = () => void clicks.ask('c', () => new Promise(() => {}))
  await openWorkspaceSettings()
  assert.deepEqual(did(), ['save local'])
})

test('the link to Clouds shows My Cloud where there is one, and says why it can’t open', async () => {
  const { openCloudEntry, facts, show, did } = await computer()
  await show(cloud)
  assert.equal(await openCloudEntry(), true)
  assert.deepEqual(did(), [])
  facts.home = 'cloud'
  assert.equal(await openCloudEntry(), true)
  assert.deepEqual(did(), ['home cloud'])

  facts.ready = false
  await assert.rejects(openCloudEntry(), /installation is unavailable/)
  facts.canSignIn = false
  await assert.rejects(openCloudEntry(), /requires the installed desktop app/)
  facts.isRemoteClient = true
  await assert.rejects(openCloudEntry(), /connected to another computer/)
})
