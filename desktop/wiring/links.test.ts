import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../platform/memory/shell.ts'
import { createAppWindows } from '../app/launch/app-windows.ts'
import { createLaunchState } from '../app/launch/launch-state.ts'
import { wireLinks } from './links.ts'

function start() {
  const { shell, system, seen } = createMemoryShell()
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
    mainWindow: { current: () => main, ensure: () => assert.fail(), sendToPage: () => false },
    home: () => ({ show: () => assert.fail() }),
    appWindows: createAppWindows(shell.windows),
    openCloudLink: () => assert.fail(),
  })
  return { launch, system, seen, startupScreen, main }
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
