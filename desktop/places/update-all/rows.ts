import { isDeepStrictEqual } from 'node:util'
import { withoutMissing } from '../../ground/forms.ts'
import type { ServerSkipWhy } from './survey.ts'
import type { UpdateStatus } from './update-routes.ts'

export interface UpdateFailure {
  readonly why:
    | ServerSkipWhy
    /** The server's own run ended badly. */
    | 'run'
    /** It came back as another release. */
    | 'mismatch'
    | 'not-back'
    | 'download'
    | 'install'
    | 'engine'
    /** Nobody could say that no chat is cut off. */
    | 'chats'
    /** It can't keep a new chat from starting meanwhile. */
    | 'no-hold'
    | 'engines'
    | 'failed'
  readonly version?: string | undefined
  readonly command?: string | undefined
  readonly status?: UpdateStatus | undefined
  readonly engine?: string | undefined
  readonly reason?: string | undefined
}

export interface UpdateRow {
  readonly phase: 'waiting' | 'turns' | 'engines-waiting' | 'updating' | 'restarting' | 'done' | 'handed-off' | 'failed'
  /** When this phase began, as the time of day. */
  readonly since: number
  /** The chats that still run on that machine. */
  readonly turns?: number
  readonly latest?: string
  readonly version?: string
  readonly failure?: UpdateFailure
}
type Patch = { readonly [Field in keyof Omit<UpdateRow, 'since'>]?: UpdateRow[Field] | undefined }
export type RowKey = string

/** What the page shows: a row for each server, `engines:` and its id for the engines there, and `app` for this app. */
export function createRows({ now, changed }: { now: () => number; changed: () => void }) {
  let rows: Readonly<Record<RowKey, UpdateRow>> = {}

  function write(key: RowKey, patch: Patch) {
    const before = rows[key]
    const phase = patch.phase ?? before?.phase ?? 'updating'
    const { failure, ...row } = { ...before, ...patch, phase }
    const since = before?.phase === phase ? before.since : now()
    const next: UpdateRow = withoutMissing({ ...row, since, failure: phase === 'failed' ? failure : undefined })
    if (isDeepStrictEqual(next, before)) return
    rows = { ...rows, [key]: next }
    changed()
  }

  return {
    all: () => structuredClone(rows),
    get: (key: RowKey) => rows[key],
    write,
    done: (key: RowKey, version?: string) => write(key, { phase: 'done', version, turns: undefined }),
    fail: (key: RowKey, failure: UpdateFailure) => write(key, { phase: 'failed', failure, turns: undefined }),
    remove(key: RowKey) {
      if (!rows[key]) return
      const { [key]: _, ...others } = rows
      rows = others
      changed()
    },
    clear() {
      rows = {}
    },
  }
}
export type Rows = ReturnType<typeof createRows>
