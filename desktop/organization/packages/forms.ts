import { createHash } from 'node:crypto'
import * as v from 'valibot'
import { firstOfEach, listOf } from '../../cloud/clouds/forms.ts'
import { cleaner, lenient, whole } from '../../ground/forms.ts'

/** The newest form of a package that the app's server reads. */
export const NEWEST_FORMAT = 3
export const CATALOG_MAX_BYTES = 256 * 1024
export const PACKAGE_MAX_BYTES = 4 * 1024 * 1024
const REPORT_MAX_BYTES = 64 * 1024
const MOST_ENTRIES = 100

export const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

const count = whole(0, Number.MAX_SAFE_INTEGER)
const digest = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/))
const id = v.pipe(v.string(), v.regex(/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/))
const version = v.pipe(v.string(), v.regex(/^(0|[1-9]\d{0,5})(\.(0|[1-9]\d{0,5})){2}$/))
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused here
const line = (most: number) => v.pipe(v.string(), v.maxLength(most), v.regex(/^[^\u0000-\u001f\u007f]+$/))
// biome-ignore lint/suspicious/noControlCharactersInRegex: as above, but for line ends
const notes = v.pipe(v.string(), v.maxLength(4_000), v.regex(/^[^\u0000-\u0009\u000b-\u001f\u007f]*$/))
const organization = v.object({ id, name: line(100) })

const release = v.object({
  version,
  sha256: digest,
  sizeBytes: whole(1, PACKAGE_MAX_BYTES),
  formatVersion: whole(1, Number.MAX_SAFE_INTEGER),
  publishedAt: count,
  notes,
})
/** One version of a package, by its very bytes. */
export type Release = v.InferOutput<typeof release>

const entry = v.object({
  packageId: id,
  ref: v.pipe(v.string(), v.regex(/^[a-z][a-z0-9-]{1,30}\/[a-z0-9][a-z0-9-]{0,79}$/)),
  name: line(100),
  tagline: line(160),
  kind: v.picklist(['team', 'library']),
  publisher: v.object({ organizationId: id, name: line(100), self: v.boolean() }),
  mode: v.picklist(['required', 'available', 'off']),
  /** What becomes of what was installed, once the package is off. */
  offAction: v.picklist(['keep', 'remove']),
  /** None once all were withdrawn. */
  release: v.nullable(release),
  withdrawnReleases: v.pipe(v.array(v.object({ version, sha256: digest })), v.maxLength(50)),
  contents: v.object({
    ...{ bots: count, skills: count, presets: count, rooms: count, routines: count, connections: count },
    botNames: v.pipe(v.array(line(100)), v.maxLength(12)),
  }),
  scanFindings: count,
})

/** Those of a list that read, and of each package the first alone, so that nothing is installed twice. */
const ofPackages = <Form extends v.GenericSchema<unknown, { readonly packageId: string }>>(form: Form, most: number) =>
  v.pipe(
    v.array(v.unknown()),
    v.maxLength(most),
    listOf(form, most),
    v.transform((entries) => firstOfEach(entries, ({ packageId }) => packageId)),
  )

const catalogForm = v.object({
  format: v.literal('marlzelk.org-library'),
  version: v.literal(1),
  libraryVersion: count,
  organization,
  /** The portal cut it short. */
  truncated: lenient(v.literal(true)),
  packages: ofPackages(entry, MOST_ENTRIES),
})
/** What the organization publishes for its people. */
export type Catalog = v.InferOutput<typeof catalogForm>

/** A malformed package is left out; a malformed list, or another organization's, is none at all. */
export function readCatalog(bytes: Uint8Array, organizationId: string): Catalog | undefined {
  try {
    const catalog = v.parse(catalogForm, JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)))
    return catalog.organization.id === organizationId ? catalog : undefined
  } catch {
    return undefined
  }
}

const offering = v.object({ capabilities: v.object({ library: whole(1, Number.MAX_SAFE_INTEGER) }) })
/** Whether a portal has packages at all, by what it says of itself. */
export const offersPackages = (config: unknown): boolean => v.is(offering, config)

/** Which catalog the portal has now. */
const pointerForm = v.object({ version: count, digest })
export type Pointer = v.InferOutput<typeof pointerForm>
export const readPointer = cleaner(pointerForm)

const reportEntry = v.object({
  packageId: id,
  release: version,
  sha256: digest,
  state: v.picklist(['installed', 'failed', 'removed', 'withdrawn']),
  edited: v.exactOptional(v.boolean()),
  reason: v.exactOptional(
    v.picklist([
      'blob_unavailable',
      'invalid_package',
      'import_failed',
      'newer_app_required',
      'connection_refused_by_policy',
      'removed_locally',
      'withdrawn_by_publisher',
    ]),
  ),
})
const MESSAGE = 'marlzelk:managed-library-state'
const stateForm = v.object({
  digest,
  packages: v.pipe(
    ofPackages(reportEntry, Number.POSITIVE_INFINITY),
    v.transform((entries) => entries.slice(0, MOST_ENTRIES)),
  ),
})
/** What became of each package on this computer. None of the server's own words is in it. */
export type InstallState = v.InferOutput<typeof stateForm>
export const isStateMessage = (message: unknown): boolean => Object(message).type === MESSAGE
export const readInstallState = cleaner(stateForm)

interface Route {
  readonly method: 'GET' | 'POST'
  readonly maxBytes: number
  readonly timeoutMs: number
  /** Of what is sent. */
  readonly bodyMaxBytes?: number
}
export const CATALOG_ROUTE = '/api/desktop/library'
export const REPORT_ROUTE = `${CATALOG_ROUTE}/report`
const PACKAGES = `${CATALOG_ROUTE}/blobs/`
export const packageRoute = (release: Pick<Release, 'sha256'>) => PACKAGES + release.sha256

/** The few routes of a portal that have to do with packages. Nothing for any other. */
export function libraryRoute(route: string): Route | undefined {
  if (route === CATALOG_ROUTE) return { method: 'GET', maxBytes: CATALOG_MAX_BYTES, timeoutMs: 20_000 }
  if (route === REPORT_ROUTE)
    return { method: 'POST', maxBytes: 16 * 1024, timeoutMs: 20_000, bodyMaxBytes: REPORT_MAX_BYTES }
  const isPackage = route.startsWith(PACKAGES) && v.is(digest, route.slice(PACKAGES.length))
  return isPackage ? { method: 'GET', maxBytes: PACKAGE_MAX_BYTES, timeoutMs: 60_000 } : undefined
}
