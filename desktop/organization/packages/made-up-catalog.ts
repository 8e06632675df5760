import { sha256 } from './forms.ts'

export const uuid = (last: number) => `00000000-0000-4000-8000-${String(last).padStart(12, '0')}`
export const ACME = { id: uuid(0), name: 'Acme' }

/** A published package, and the bytes of its release. */
export function made(at: number, more: object = {}, text = `package ${at}`) {
  const bytes = Buffer.from(text)
  const release = {
    version: '1.0.0',
    sha256: sha256(bytes),
    sizeBytes: bytes.length,
    formatVersion: 3,
    publishedAt: 1,
    notes: 'New:\neverything',
  }
  const entry = {
    packageId: uuid(at),
    ref: `acme/package-${at}`,
    name: `Package ${at}`,
    tagline: 'Helps',
    kind: 'team',
    publisher: { organizationId: ACME.id, name: ACME.name, self: true },
    mode: 'required',
    offAction: 'remove',
    release,
    withdrawnReleases: [{ version: '0.9.0', sha256: 'a'.repeat(64) }],
    contents: { bots: 1, skills: 0, presets: 0, rooms: 0, routines: 0, connections: 0, botNames: ['Ben'] },
    scanFindings: 0,
    ...more,
  }
  return { entry, release, bytes }
}

export const catalogOf = (packages: unknown, more: object = {}) => ({
  format: 'marlzelk.org-library',
  version: 1,
  libraryVersion: 1,
  organization: ACME,
  packages,
  ...more,
})
