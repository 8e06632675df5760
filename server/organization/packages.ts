import { createHash } from 'node:crypto'
import { cpSync, existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import * as v from 'valibot'
import type { Control } from '../control.ts'
import type { Store } from '../workspace/store.ts'

const SAMPLES = fileURLToPath(new URL('packages/', import.meta.url))
const documentForm = v.object({
  version: v.string(),
  formatVersion: v.number(),
  name: v.string(),
  tagline: v.string(),
  mode: v.picklist(['required', 'available', 'off']),
  notes: v.string(),
  bots: v.array(v.object({ name: v.string(), skills: v.array(v.unknown()) })),
})

const sha256 = (bytes: string | Uint8Array) => createHash('sha256').update(bytes).digest('hex')
const idOf = (name: string) => sha256(name).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5')

/**
 * What the organization publishes for its people: each file of its folder `packages`, under its name. A file that changes is a
 * new release.
 */
export function openPackages({
  dataDir,
  store,
  control,
  id: organizationId,
  name: organizationName,
}: {
  dataDir: string
  store: Store
  control: Control
  id: string
  name: string
}) {
  const folder = join(dataDir, 'packages')
  if (!existsSync(folder)) cpSync(SAMPLES, folder, { recursive: true })
  const served = store.records<{ readonly id: string; readonly digest: string; readonly version: number }>('library')

  const all = () =>
    readdirSync(folder).map((file) => {
      const bytes = readFileSync(join(folder, file))
      const ref = file.replace('.json', '')
      const { mode, ...about } = v.parse(documentForm, JSON.parse(bytes.toString()))
      return {
        ref,
        bytes,
        about,
        mode: control.state().organization.packages?.[ref] === 'off' ? ('off' as const) : mode,
      }
    })

  function catalog() {
    const publisher = { organizationId, name: organizationName, self: true }
    const packages = all().map(({ ref, bytes, mode, about }) => ({
      packageId: idOf(`${organizationId} ${ref}`),
      ref: `house/${ref}`,
      name: about.name,
      tagline: about.tagline,
      kind: 'team',
      publisher,
      mode,
      offAction: 'remove',
      release: {
        version: about.version,
        sha256: sha256(bytes),
        sizeBytes: bytes.length,
        formatVersion: about.formatVersion,
        publishedAt: 0,
        notes: about.notes,
      },
      withdrawnReleases: [],
      contents: {
        bots: about.bots.length,
        skills: about.bots.flatMap(({ skills }) => skills).length,
        ...{ presets: 0, rooms: 0, routines: 0, connections: 0 },
        botNames: about.bots.map(({ name }) => name),
      },
      scanFindings: 0,
    }))
    const organization = { id: organizationId, name: organizationName }
    const digest = sha256(JSON.stringify(packages))
    const before = served.get('catalog')
    // Each change counts one up.
    const { version: libraryVersion } =
      before?.digest === digest ? before : served.put({ id: 'catalog', digest, version: (before?.version ?? 0) + 1 })
    return { format: 'marlzelk.org-library', version: 1, libraryVersion, organization, packages }
  }

  return {
    catalog,
    /** By which a computer knows that there is something new. */
    pointer() {
      const now = catalog()
      return { version: now.libraryVersion, digest: sha256(JSON.stringify(now)) }
    },
    /** A release by its digest. With the wish "changed", a byte of it is another one. */
    release(digest: string): Uint8Array | undefined {
      const found = all().find(({ bytes }) => sha256(bytes) === digest)
      if (!found || control.state().organization.packages?.[found.ref] !== 'changed') return found?.bytes
      const changed = Uint8Array.from(found.bytes)
      changed[changed.length - 2] = 32
      return changed
    },
  }
}
export type Packages = ReturnType<typeof openPackages>
