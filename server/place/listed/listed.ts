import { createHash } from 'node:crypto'
import { isRecord } from '../../../desktop/ground/forms.ts'
import { EMPTY, type SendKind } from '../../../desktop/moves/cloud-send/kinds.ts'
import type { Place } from '../place.ts'

/** Something that a place lists for a send. */
export interface Listed {
  readonly key: string
  readonly kind: SendKind
  readonly label: string
  readonly detail?: string
  readonly id?: string
  readonly bot?: string
  /** What each part holds. Only asked for when it is told, since a hash is all that leaves. */
  parts(): Readonly<Record<string, unknown>>
}

/** All of one kind that a place has. */
export type List = (place: Place, asked: { readonly move: boolean }) => readonly Listed[]

/** The same value has the same hash at every place. */
export function hashOf(value: unknown): string {
  const text = JSON.stringify(value, (_, one) => (isRecord(one) ? sorted(one) : one))
  const nothing = text === undefined || ['null', '""', '{}', '[]'].includes(text)
  return nothing ? EMPTY : createHash('sha256').update(text).digest('hex').slice(0, 24)
}

const sorted = (value: object) =>
  Object.fromEntries(
    Object.entries(value)
      .filter(([, one]) => one !== null && one !== undefined)
      .sort(([a], [b]) => (a < b ? -1 : 1)),
  )
