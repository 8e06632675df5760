import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { createAppWindows } from '../app/launch/app-windows.ts'
import { createLaunchState } from '../app/launch/launch-state.ts'
import { wireLinks } from './links.ts'

function start(given: Parameters<typeof createMemoryShell>[0] = {}) {
  const { shell, system, seen } = createMemoryShell(given)
  const joined: string[] = []
  const launch = createLaunchState()
  const make = (title: string) => shell.windows.make({ title, box: { width: 400, height: 300 }, hidden: true })
  const startupScreen = make('startup screen')
  const main = make('main window')
  wireLinks({
    shell,
    launch,
    launching: {
      hasOrganizationLink: false,
      hasCloudLink: false,
      hidden: false,
      softwareRendering: false,
      log: assert.fail,
      logPath: '',
    },
    mainWindow: { current: () => main, hadOne: () => true, ensure: () => assert.fail(), sendToPage: () => false },
    showAsLeft: () => assert.fail(),
    openFirst: () => assert.fail(),
    appWindows: createAppWindows(shell.windows),
    openCloudLink: () => assert.fail(),
    openOrganizationLink: () => assert.fail(),
    joinTeam: (id) => joined.push(id),
    openSavedApp: () => assert.fail(),
  })
  return { joined, launch, system, seen, startupScreen, main }
}

test('a later start brings the startup screen forward while the main window has nothing to show', () => {
  const { system, startupScreen, main } = start()
  startupScreen.show()
  system.secondStart()
  assert.deepEqual([startupScreen.state().focused, main.state().visible], [true, false])
  startupScreen.destroy()
  main.show('quiet')
  system.secondStart()
  assert.equal(main.state().focused, true)
})

test('whoever opens the app while it ends gets it back, with the link', () => {
  const { launch, system, seen, main } = start()
  launch.quitting = true
  system.secondStart('marlzelk://thread/t1')
  assert.deepEqual([seen.restarts, main.state().visible], [[['marlzelk://thread/t1']], false])
})

test('a team’s link reaches the team on every system, and no other link does', () => {
  const team = '0b8f0a0e-52a1-4c1f-9d7e-1f2a3b4c5d6e'
  for (const system of ['linux', 'macos'] as const) {
    const app = start({ system })
    for (const url of [`marlzelk://team/${team}`, `marlzelk://team/${team}/`, 'marlzelk://thread/t1'])
      app.system.openLink(url)
    assert.deepEqual(app.joined, [team], system)
  }
})
