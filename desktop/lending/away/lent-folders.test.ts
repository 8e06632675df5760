import assert from 'node:assert/strict'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { createMadeUpLending } from '../../../test/support/made-up-lending.ts'
import { checkFolder } from '../grants/folder-check.ts'
import { createFolders } from '../grants/folders.ts'
import { createLentFolders } from './lent-folders.ts'

test('one folder more or less leaves all else as it was lent, and only the person’s word says that nothing is', async (t) => {
  const lending = await createMadeUpLending(t)
  const { home, clock, facts, places } = lending
  const { cloud } = places
  const sharing = await lending.open()
  assert.deepEqual([sharing.lentToCloud(cloud), sharing.takesMore(cloud)], [{ off: true, never: true }, false])
  const look = createFolders(async (picked, { homeEdits }) => checkFolder({ picked, home, homeEdits }))
  const { lend, unlend } = createLentFolders({ sharing, folders: look })
  const [plans, gone] = ['Plans', 'Gone'].map((name) => join(home, name)) as [string, string]
  for (const path of [plans, gone]) mkdirSync(path)
  await assert.rejects(lend(cloud, plans), /Open My Cloud first/)

  facts.status = 'connected'
  sharing.cloudChanged()
  await clock.pass(1_000)
  const lent = () => {
    const { folders, screen, internet, chrome, terminal } = sharing.cloudState(cloud)
    return [folders.map(({ name, write }) => `${name} ${write}`), screen, internet, chrome, terminal]
  }
  const before = lent()
  assert.deepEqual(before, [['home true'], false, true, false, true])
  await lend(cloud, gone)
  const added = await lend(cloud, plans)
  const { lendingId } = Object(sharing.lentToCloud(cloud))
  assert.deepEqual([added?.name, lent()[0]], ['Plans', ['home true', 'Gone false', 'Plans false']])
  assert.deepEqual(await lend(cloud, plans), added)
  assert.equal(Object(sharing.lentToCloud(cloud)).lendingId, lendingId, 'nothing is lent anew')
  // As on a drive that is taken out for a while.
  rmSync(gone, { recursive: true })
  // The hosted service says nothing meanwhile.
  facts.status = 'unavailable'
  await unlend(cloud, added?.id ?? '')
  assert.deepEqual(lent(), [['home true', 'Gone false'], ...before.slice(1)])

  // The sign-in ends it, and may bring it back.
  facts.status = 'signed-out'
  sharing.cloudChanged()
  await clock.pass(1_000)
  assert.deepEqual([sharing.cloudState(cloud).enabled, sharing.lentToCloud(cloud)], [false, undefined])
  facts.status = 'connected'
  sharing.pause()
  assert.equal(await lend(cloud, plans), undefined)
  await sharing.resume()
  sharing.pause()
  sharing.revoke(cloud)
  const alone = await lend(cloud, plans)
  assert.deepEqual(lent(), [['Plans false'], false, false, false, false])
  assert.equal(Object(sharing.lentToCloud(cloud)).paused, true)
  await unlend(cloud, alone?.id ?? '')
  assert.deepEqual(sharing.lentToCloud(cloud), { off: true })
})
