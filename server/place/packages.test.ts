import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { openWorkspace } from '../workspace/workspace.ts'
import { createPackages } from './packages.ts'

const CONTENTS = JSON.stringify({ bots: [{ name: 'Tilda', skills: [] }] })
const sha256 = createHash('sha256').update(CONTENTS).digest('hex')
const travel = (mode: 'required' | 'available') => ({
  digest: 'd',
  catalog: {
    packages: [
      {
        ...{ packageId: 'travel', name: 'Travel', tagline: '', mode, offAction: 'keep' as const },
        release: { version: '1.0.0', sha256, formatVersion: 1 },
        withdrawnReleases: [],
      },
    ],
  },
})

function begin(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'packages-'))
  mkdirSync(join(folder, 'blobs'))
  writeFileSync(join(folder, 'blobs', `${sha256}.json`), CONTENTS)
  const workspace = openWorkspace({ dataDir: folder, now: Date.now, newId: () => 'one', diskFull: () => false })
  t.after(() => {
    workspace.close()
    rmSync(folder, { recursive: true })
  })
  const packages = createPackages({ folder, workspace, rests: () => false, tell() {} })
  return { workspace, packages, states: () => packages.listed().map(({ state }) => state) }
}

test('open pages hear that an organization has packages, also where no bot comes with them', (t) => {
  const { workspace, packages, states } = begin(t)
  const seen: string[][] = []
  workspace.onChange(() => seen.push(states()))
  packages.publish(travel('available'))
  packages.publish(null)
  assert.deepEqual(seen, [['choice'], []])
})

test('a bot that everybody gets stays away once its person has removed it, until they want it back', (t) => {
  const { workspace, packages, states } = begin(t)
  packages.publish(travel('required'))
  assert.deepEqual(states(), ['here'])
  workspace.bots.remove(workspace.bots.all().find(({ name }) => name === 'Tilda')?.id ?? '')
  packages.install()
  assert.deepEqual(states(), ['choice'])
  assert.equal(packages.add('travel'), true)
  assert.deepEqual(states(), ['here'])
})
