import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Bus } from './bus.ts'
import { createKeyring, KeyringLocked } from './keyring.ts'
import { startOwnBus } from './own-bus.ts'

test('a locked keyring asks the person, each time that it may', async (t) => {
  const own = await startOwnBus(t)
  const root = '/org/freedesktop/secrets'
  const [collection, prompt] = [`${root}/collection/login`, `${root}/prompt/1`]
  let locked = true
  let refuses = false
  let asked = 0
  const service = await own.serve('org.freedesktop.secrets', {
    [root]: {
      name: 'org.freedesktop.Secret.Service',
      methods: {
        ReadAlias: { in: { name: 's' }, out: { path: 'o' }, handler: () => collection },
        Unlock: {
          in: { objects: 'ao' },
          out: { unlocked: 'ao', prompt: 'o' },
          handler: ({ objects }) => (locked ? { unlocked: [], prompt } : { unlocked: objects, prompt: '/' }),
        },
        SearchItems: {
          in: { about: 'a{ss}' },
          out: { unlocked: 'ao', locked: 'ao' },
          handler: () => ({ unlocked: [], locked: [] }),
        },
      },
    },
    [collection]: {
      name: 'org.freedesktop.Secret.Collection',
      properties: { Locked: { type: 'b', get: () => locked } },
    },
    [prompt]: {
      name: 'org.freedesktop.Secret.Prompt',
      methods: {
        Prompt: {
          in: { window: 's' },
          handler: () => {
            asked += 1
            locked = refuses
            // Before the answer to the call itself, as a fast service may.
            service.emit(prompt, 'Completed', refuses, ['s', ''])
          },
        },
      },
      signals: { Completed: { args: { dismissed: 'b', result: 'v' } } },
    },
  })
  const keyring = createKeyring({ bus: own.connect(), label: 'key', attributes: { application: 'app' } })
  await assert.rejects(keyring.find(false), KeyringLocked)
  assert.equal(asked, 0)
  const nothing = { open: [], hasLocked: false }
  assert.deepEqual(await keyring.find(true), nothing)
  assert.equal(asked, 1)

  locked = true
  refuses = true
  await assert.rejects(keyring.find(true), KeyringLocked)
  await assert.rejects(keyring.find(true), KeyringLocked)
  assert.equal(asked, 3)
  locked = false
  assert.deepEqual(await keyring.find(false), nothing, 'unlocked elsewhere')
})

test('KDE’s keyring is started where nothing has used it yet, and only there', async () => {
  const [common, kdes] = ['org.freedesktop.secrets', 'org.kde.kwalletd5']
  for (const [onKde, activatable, starts] of [
    [true, [kdes], true],
    [true, [kdes, common], false],
    [false, [kdes], false],
  ] as const) {
    let runs = false
    const answers: Record<string, () => unknown[]> = {
      ListActivatableNames: () => [activatable],
      isEnabled() {
        runs = true
        return [runs]
      },
      ReadAlias: () => ['/'],
      SearchItems: () => [[], []],
    }
    const call: Bus['call'] = async ({ service }, member) => {
      if (service === common && !runs) throw new Error('no such service')
      return answers[member]?.() ?? []
    }
    const bus = { call, taken: async () => runs } as unknown as Bus
    const found = createKeyring({ bus, label: 'key', attributes: {}, onKde }).find(false)
    await (starts ? found : assert.rejects(found, /no such service/))
  }
})
