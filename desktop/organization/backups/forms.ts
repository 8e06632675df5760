import * as v from 'valibot'
import { cleaner, isRecord, lenient, whole, withoutMissing } from '../../ground/forms.ts'
import { refusal } from './refusals.ts'

/** Of every part of a backup but the last. */
export const PART_BYTES = 64 * 2 ** 20
const MOST_BYTES = 10 * 2 ** 30
/** The head of a backup and its seal, with nothing in between. */
const LEAST_BYTES = 60

const id = v.pipe(v.string(), v.regex(/^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/))
const size = whole(LEAST_BYTES, MOST_BYTES)
const time = whole(Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER)
export const isId = (value: unknown): value is string => v.is(id, value)

/** A form whose misfits end a transfer. */
const strictly = <Schema extends v.GenericSchema>(schema: Schema, why: Parameters<typeof refusal>[0]) => {
  const read = cleaner(schema)
  return (value: unknown): v.InferOutput<Schema> => {
    const fits = read(value)
    if (fits === undefined) throw refusal(why)
    return fits
  }
}

/** A backup as the portal lists it. Neither its key nor any address is ever in it. */
const recordForm = v.object({
  id,
  status: v.picklist(['uploading', 'ready']),
  sizeBytes: size,
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
  /** Whoever says nothing of it keeps no key. */
  passwordRequired: v.fallback(v.optional(v.boolean(), true), true),
  appVersion: lenient(
    v.pipe(
      v.string(),
      v.transform((version) => version.slice(0, 64)),
    ),
  ),
  createdAt: lenient(time),
  completedAt: lenient(time),
})
const readRecord = strictly(recordForm, 'record')
export type BackupRecord = ReturnType<typeof record>

/** Reads a record at the step that it must be at, and only of the very backup that was named before. */
export function record(
  value: unknown,
  status: 'uploading' | 'ready',
  expected?: { readonly id?: string; readonly sizeBytes: number; readonly sha256: string },
) {
  const read = readRecord(value)
  const isOther =
    expected &&
    ((expected.id !== undefined && expected.id !== read.id) ||
      expected.sizeBytes !== read.sizeBytes ||
      expected.sha256 !== read.sha256)
  if (read.status !== status || isOther) throw refusal('record')
  return withoutMissing(read)
}

export const readExport = strictly(v.object({ id, bytes: size }), 'exportSize')
export const readReceipt = strictly(v.object({ id }), 'oddReceipt')
export const readPreview = strictly(
  v.object({
    id,
    summary: v.looseObject({
      format: v.literal('marlzelk.workspace-backup'),
      version: v.literal(1),
      id,
      bytes: whole(0, MOST_BYTES),
    }),
  }),
  'oddPreview',
)
export type Preview = ReturnType<typeof readPreview>

/** How the portal wants a backup in parts: it can't choose others. */
export const readPlan = (value: unknown, { sizeBytes }: Pick<BackupRecord, 'sizeBytes'>) =>
  strictly(
    v.object({
      partSizeBytes: v.literal(PART_BYTES),
      partCount: v.literal(Math.ceil(sizeBytes / PART_BYTES)),
    }),
    'plan',
  )(value)

/** Where one part goes. Nothing else than its length may be asked for: a header could carry somebody's sign-in. */
export const readInstructions = (value: unknown, part: { readonly partNumber: number; readonly sizeBytes: number }) =>
  strictly(
    v.object({
      partNumber: v.literal(part.partNumber),
      sizeBytes: v.literal(part.sizeBytes),
      headers: v.pipe(
        v.record(v.string(), v.unknown()),
        v.check((headers) => {
          const [only, ...more] = Object.entries(headers)
          return !more.length && only?.[0].toLowerCase() === 'content-length' && only[1] === String(part.sizeBytes)
        }),
      ),
      url: v.unknown(),
      expiresAt: v.unknown(),
    }),
    'instructions',
  )(value)

const PAGES_MAX_BYTES = 2 * 2 ** 20
/** What a page keeps by itself, in its own words. */
export const readPages = cleaner(
  v.pipe(
    v.custom<object>(isRecord),
    v.record(v.string(), v.string()),
    v.check((pages) => Buffer.byteLength(JSON.stringify(pages)) <= PAGES_MAX_BYTES),
  ),
)
