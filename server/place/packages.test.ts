import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { openWorkspace } from '../workspace/workspace.ts'
import { createPackages } from './packages.ts'

test('open pages hear that an organization has packages, also where no bot comes with them', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'packages-'))
  const workspace = openWorkspace({ dataDir: folder, now: Date.now, newId: () => 'one', diskFull: () => false })
  t.after(() => {
    workspace.close()
    rmSync(folder, { recursive: true })
  })
  const packages = createPackages({ folder, workspace, rests: () => false, tell() {} })
  const seen: string[] = []
  workspace.onChange(() =>
    seen.push(
      packages
        .listed()
        .map(({ name }) => name)
        .join(),
    ),
  )
  const travel = {
    ...({ packageId: 'travel', name: 'Travel', tagline: '', mode: 'available', offAction: 'keep' } as const),
    release: { version: '1.0.0', sha256: 'a', formatVersion: 1 },
    withdrawnReleases: [],
  }
  packages.publish({ digest: 'd', catalog: { packages: [travel] } })
  packages.publish(null)
  assert.deepEqual(seen, ['Travel', ''])
})
