import { copyFileSync } from 'node:fs'
import * as v from 'valibot'
import { cleaner, isRecord } from '../../ground/forms.ts'
import { type JsonFile, jsonFile } from '../../ground/json-file.ts'

export interface TogetherFile extends JsonFile {
  /** Copies the file beside itself before it is replaced. */
  backup(): void
}

export const togetherPrefFile = (path: string, now: () => number = Date.now): TogetherFile => ({
  ...jsonFile(path),
  backup: () => copyFileSync(path, `${path}.unreadable-${now()}`),
})

/** As it was found: a write changes its own keys alone, and keeps what another version put there. */
export interface TogetherDocument {
  readonly v: 1
  /** The last choice that anybody made here, for an app that knows no accounts. */
  readonly on?: unknown
  readonly choices?: unknown
  /** By account, when it first saw the notice that the switch is on, and when it last closed it. */
  readonly noticed?: unknown
  readonly done?: unknown
  /** The places that are turned off on their own. */
  readonly places?: unknown
  readonly arranged?: unknown
}

export interface TogetherRead {
  /** What a write starts from. */
  readonly kept: TogetherDocument
  /**
   * Why the file is left alone: it can't be read now, it holds no JSON, or another version wrote it. Nothing is on by
   * it then, and nothing in it is lost.
   */
  readonly mark?: 'unreadable' | 'corrupt' | 'foreign'
}

export const EMPTY: TogetherDocument = { v: 1 }
const readDocument = cleaner(v.looseObject({ v: v.literal(1) }))

export function readTogether(read: () => unknown): TogetherRead {
  try {
    const found = read()
    const kept = found === null ? EMPTY : readDocument(found)
    return kept ? { kept } : { kept: EMPTY, mark: 'foreign' }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return { kept: EMPTY }
    return { kept: EMPTY, mark: error instanceof SyntaxError ? 'corrupt' : 'unreadable' }
  }
}

/** What an account chose, if it did. A file from before choices had accounts speaks for all of them. */
export function choiceIn({ on, choices }: TogetherDocument, account: string | undefined): boolean | undefined {
  if (!isRecord(choices)) return on === undefined ? undefined : on === true
  const choice = entryOf(choices, account)
  return typeof choice === 'boolean' ? choice : undefined
}

/** What a record of the file says of a name. */
export const entryOf = (record: unknown, name: string | undefined): unknown =>
  isRecord(record) && name !== undefined && Object.hasOwn(record, name) ? record[name] : undefined

/** The same record, with something said of a name. What is no record counts as an empty one. */
export const withEntry = (record: unknown, name: string | undefined, value: unknown) => ({
  ...(isRecord(record) && record),
  ...(name !== undefined && { [name]: value }),
})
