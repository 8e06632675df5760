import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createOrganization } from './organization.ts'
import type { Packages } from './packages.ts'

test('an organization’s rules hold also while the disk can’t keep them, and no old ones come back', (t) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'organization-'))
  t.after(() => rmSync(dataDir, { recursive: true }))
  const open = () => createOrganization({ dataDir, packages: {} as Packages, now: () => 0, fetch })
  const organization = open()
  const tell = (remoteAccess: boolean) => {
    const policy = { companyModelsOnly: false, remoteAccess, expiresAt: 1 }
    const answer = organization.learn({ type: 'marlzelk:managed-desktop-policy', requestId: 'r', policy })
    assert.equal(Object(answer).ok, true)
    assert.equal(organization.rules()?.remoteAccess, remoteAccess)
  }
  tell(true)
  assert.equal(open().rules()?.remoteAccess, true)
  // Where the draft of the file should be.
  const draft = join(dataDir, `organization.json.${process.pid}.tmp`)
  mkdirSync(draft)
  tell(false)
  assert.equal(open().rules(), undefined)
  rmSync(draft, { recursive: true })
  tell(false)
  assert.equal(open().rules()?.remoteAccess, false)
})
