import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EnvironmentsState } from '../../ground/saved-places/environments.ts'
import {
  createOrganizationEntry,
  type OtherComputer,
  settingsPending,
  withoutSettingsPending,
  withSettingsPending,
} from './entry.ts'

const attic: OtherComputer = { endpoint: 'https://attic.example', deviceId: 'd1', token: 't1', serverName: 'Attic' }
const office = { id: 'office', kind: 'remote', name: 'Office', origin: 'https://office.example' } as const

/** An app that shows a place or another computer, and what was done. */
function made({ activeId = 'local', other = undefined as OtherComputer | undefined, says = true } = {}) {
  const did: string[] = []
  let places: EnvironmentsState = { activeId, environments: [office] }
  let credentials: Readonly<Record<string, unknown>> = { key: 'k', ...(other && { desktopCompanionRemote: other }) }
  const answered = Promise.withResolvers<void>()
  const entry = createOrganizationEntry({
    places: () => places,
    otherComputer: () => other,
    isPending: () => settingsPending(credentials),
    async confirm({ kind, name, address }) {
      did.push(`ask ${kind} ${name} ${address}`)
      await answered.promise
      return says
    },
    async showThisComputer() {
      did.push('this computer')
      places = { ...places, activeId: 'local' }
    },
    async leaveOtherComputer(left) {
      credentials = withSettingsPending(credentials, left)
    },
    async forgetPending() {
      credentials = withoutSettingsPending(credentials)
    },
    openSettings: async () => void did.push('settings'),
    relaunch: () => void did.push('relaunch'),
  })
  return {
    ...entry,
    did,
    answer: answered.resolve,
    credentials: () => credentials,
    leave() {
      places = { ...places, activeId: 'local' }
    },
    restarted() {
      other = undefined
    },
    pairAnew() {
      credentials = { desktopCompanionRemote: { ...attic, token: 't2' } }
    },
  }
}

test('the settings open on this computer; another place is only left when the person says so', async () => {
  const here = made()
  assert.equal(await here.request(), true)
  assert.deepEqual([here.did, await here.restore(), await here.settingsOpened()], [['settings'], false, false])

  for (const says of [true, false]) {
    const there = made({ activeId: 'office', says })
    const both = Promise.all([there.request(), there.request()])
    there.answer()
    assert.deepEqual(await both, [says, says])
    const asked = 'ask hosted Office https://office.example'
    assert.deepEqual(there.did, says ? [asked, 'this computer', 'settings'] : [asked])
  }

  const gone = made({ activeId: 'office' })
  const late = gone.request()
  gone.leave()
  gone.answer()
  await assert.rejects(late, /selected server changed/)
  assert.equal(gone.did.length, 1)
})

test('as another computer’s window, the app restarts first, and opens the settings until they were seen', async () => {
  const app = made({ other: attic })
  app.answer()
  assert.deepEqual([await app.request(), await app.request()], [true, true])
  assert.deepEqual(app.did.splice(0), ['ask companion Attic https://attic.example', 'relaunch'])
  assert.deepEqual(app.credentials(), { key: 'k', desktopOrganizationSettingsPending: true })
  assert.deepEqual([await app.restore(), await app.settingsOpened()], [false, false])

  app.restarted()
  for (const _ of ['the launch', 'one after a crash']) assert.equal(await app.restore(), true)
  assert.deepEqual(app.did, ['this computer', 'settings', 'this computer', 'settings'])
  assert.deepEqual([await app.settingsOpened(), await app.restore()], [true, false])
  assert.deepEqual(app.credentials(), { key: 'k' })

  const other = made({ other: attic })
  other.pairAnew()
  other.answer()
  await assert.rejects(other.request(), /companion connection changed/)
  assert.deepEqual([other.did.length, settingsPending(other.credentials())], [1, false])
})
