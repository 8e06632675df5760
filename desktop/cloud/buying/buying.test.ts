import assert from 'node:assert/strict'
import { mkdtempSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { jsonFile } from '../../ground/json-file.ts'
import type { EntryColor } from '../../ground/saved-places/cleaning.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { createCloudLook } from './cloud-look.ts'
import { createReadyNotice } from './ready-notice.ts'

const { t } = englishText

/** One account's choice of a look, over a file that others can open again. */
function chooser(path = join(mkdtempSync(join(tmpdir(), 'look-')), 'look.json')) {
  const world = {
    account: 'a1' as string | undefined,
    saved: undefined as { name: string; color?: EntryColor } | undefined,
    listed: undefined as string | undefined,
  }
  const open = () =>
    createCloudLook({
      file: jsonFile(path),
      accountId: () => world.account,
      savedCloud: () => world.saved,
      changeSaved(look) {
        world.saved = look
      },
      listedName: () => world.listed,
      t,
    })
  return { world, path, open, look: open() }
}

test('the name and colour of a Cloud are chosen while it is made, and are its place’s from then on', () => {
  const { world, look, open, path } = chooser()
  assert.deepEqual([look.current(), look.chosen()], [{ name: 'My Cloud', color: 'blue' }, undefined])
  const studio = { name: 'Studio one', color: 'teal' }
  assert.deepEqual(look.save('  Studio \t one ', 'teal'), studio)
  assert.equal(statSync(path).mode & 0o777, 0o600)
  assert.deepEqual(open().chosen(), studio)
  world.account = 'a2'
  assert.equal(open().chosen(), undefined)
  world.saved = { name: 'Attic' }
  assert.deepEqual(look.current(), { name: 'Attic', color: 'blue' })
  assert.deepEqual(look.save('é'.repeat(28), 'red'), world.saved)
  for (const [name, color] of [
    ['', 'red'],
    ['x'.repeat(29), 'red'],
    ['a\u0000b', 'red'],
    ['Studio', '#ff0000'],
    [null, 'red'],
  ])
    assert.throws(() => look.save(name, color), /up to 28 characters/)
  writeFileSync(path, '{"accountId":"a2","name":"<img>","color":"url(x)"}')
  assert.equal(open().chosen(), undefined)
})

test('a later name at the service wins over the one chosen here, and its first is no rename', () => {
  const { world, look, open } = chooser()
  assert.equal(look.nameFor('Freedom Fox'), 'Freedom Fox')
  look.save('Juniper', 'red')
  assert.deepEqual([look.nameFor('My Cloud'), open().nameFor('My Cloud')], ['Juniper', 'Juniper'])
  assert.deepEqual([look.nameFor('Freedom Fox'), look.nameFor('My Cloud')], ['Freedom Fox', 'My Cloud'])
  world.listed = 'My Cloud'
  look.save('Juniper', 'red')
  assert.deepEqual([look.nameFor('My Cloud'), look.nameFor('x'.repeat(40))], ['Juniper', 'x'.repeat(40)])
})

test('the person hears once that the Cloud they bought is ready', async () => {
  const { shell, seen, person } = createMemoryShell()
  const did: string[] = []
  let sheetSeen = false
  const tell = createReadyNotice({
    desk: shell.desk,
    sheetSeen: () => sheetSeen,
    name: () => 'Studio',
    open: () => did.push('open'),
    shown: () => did.push('shown'),
    t,
  })
  const entitlement = { plan: 'pro', status: 'active', expiresAt: null, version: 1 } as const
  const ready: CloudAccountState = {
    status: 'connected',
    entitlement,
    machine: { status: 'ready', origin: 'https://me.example' },
  }
  const bought = (startedAt: number) => ({ ...ready, checkout: { plan: 'pro', startedAt } })
  const notes = async (...states: CloudAccountState[]) => {
    const before = did.filter((what) => what === 'shown').length
    for (const state of states) await tell(state)
    return did.filter((what) => what === 'shown').length - before
  }
  assert.equal(await notes(ready, { ...bought(1), machine: { status: 'provisioning' } }), 0)
  assert.equal(await notes({ ...bought(1), entitlement: { ...entitlement, status: 'inactive' } }), 0)
  assert.equal(await notes(bought(1), bought(1), ready), 1)
  assert.equal(seen.notes.at(-1)?.title, 'Studio is ready')
  await person.clickNote()
  assert.equal(did.at(-1), 'open')
  sheetSeen = true
  assert.equal(await notes(bought(2)), 0)
  sheetSeen = false
  assert.equal(await notes(bought(2)), 0)
  // Bought somewhere else, while this app watched; another account's Cloud is no news of this one's.
  const coming: CloudAccountState = { status: 'connected', entitlement }
  assert.equal(await notes({ ...coming, account: { id: 'a2', email: 'bo@example.com' } }, ready), 0)
  assert.equal(await notes(coming, ready, ready), 1)
})
