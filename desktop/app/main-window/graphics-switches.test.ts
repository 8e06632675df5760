import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { setGraphicsSwitches } from './graphics-switches.ts'

interface Start {
  platform?: NodeJS.Platform
  disabled?: string
  args?: string[]
  gpu?: string
  driver?: string
}

function start({ platform = 'linux', disabled = '', args = [], gpu, driver }: Start) {
  const { shell, seen } = createMemoryShell({ args })
  if (disabled) shell.life.switches.set('disable-features', disabled)
  const env = gpu === undefined ? {} : { KIV_LINUX_GPU: gpu }
  const software = setGraphicsSwitches({ life: shell.life, platform, env, exists: (path) => path === driver })
  return { software, switches: Object.fromEntries(seen.engineSwitches) }
}

test('each system turns off the feature that harms it, and keeps what was off already', () => {
  const cases: [Start, string | undefined][] = [
    [{ platform: 'win32' }, 'CalculateNativeWinOcclusion'],
    [{ platform: 'win32', disabled: 'Foo, Bar,,Foo' }, 'Foo,Bar,CalculateNativeWinOcclusion'],
    [{ platform: 'win32', disabled: 'CalculateNativeWinOcclusion' }, 'CalculateNativeWinOcclusion'],
    [{ platform: 'darwin', disabled: 'Foo' }, 'Foo'],
    [{}, 'WaylandWpColorManagerV1'],
    [{ disabled: 'Foo,Bar' }, 'Foo,Bar,WaylandWpColorManagerV1'],
  ]
  for (const [given, expected] of cases) assert.equal(start(given).switches['disable-features'], expected)
})

test('Linux draws without the GPU where its driver is known to fail, or the person says so', () => {
  const cases: [Start, boolean][] = [
    [{}, false],
    [{ driver: '/proc/driver/nvidia/version' }, true],
    [{ driver: '/sys/module/nvidia' }, true],
    [{ driver: '/sys/module/nvidia', gpu: 'on' }, false],
    [{ driver: '/sys/module/nvidia', gpu: 'maybe' }, true],
    [{ gpu: 'off' }, true],
    [{ gpu: 'on', args: ['--disable-gpu'] }, true],
    [{ platform: 'win32', gpu: 'off' }, false],
  ]
  for (const [given, expected] of cases) {
    const { software, switches } = start(given)
    assert.deepEqual([software, 'disable-gpu' in switches], [expected, expected], JSON.stringify(given))
  }
})
