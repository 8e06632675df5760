import * as v from 'valibot'

/** What the readers of everything that comes from outside have in common. */

/** A field that is missing when it is malformed. */
export const lenient = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined)

/** Reads a value by its form, or gives nothing. */
export const cleaner =
  <Schema extends v.GenericSchema>(schema: Schema) =>
  (value: unknown): v.InferOutput<Schema> | undefined => {
    const read = v.safeParse(schema, value)
    return read.success ? read.output : undefined
  }

/** The same record, where what could be undefined can be missing instead. */
export type WithoutMissing<Fields> = {
  [Name in keyof Fields as undefined extends Fields[Name] ? never : Name]: Fields[Name]
} & {
  [Name in keyof Fields as undefined extends Fields[Name] ? Name : never]?: Exclude<Fields[Name], undefined>
}

export function withoutMissing<Fields extends object>(record: Fields): WithoutMissing<Fields> {
  const there = Object.entries(record).filter(([, value]) => value !== undefined)
  return Object.fromEntries(there) as WithoutMissing<Fields>
}
