import * as v from 'valibot'

/** What the readers of everything that comes from outside have in common. */

/** An object with fields, which a list isn't. */
export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const whole = (least: number, most: number) =>
  v.pipe(v.number(), v.safeInteger(), v.minValue(least), v.maxValue(most))

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused here
const CONTROL = /[\u0000-\u001f\u007f-\u009f]/
/** On one line. */
export const text = (most: number) =>
  v.pipe(
    v.string(),
    v.minLength(1),
    v.maxLength(most),
    v.check((value) => !CONTROL.test(value)),
  )

/** A field that is missing when it is malformed. */
export const lenient = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined)

/** Reads a value by its form, or gives nothing. */
export const cleaner =
  <Schema extends v.GenericSchema>(schema: Schema) =>
  (value: unknown): v.InferOutput<Schema> | undefined => {
    const read = v.safeParse(schema, value)
    return read.success ? read.output : undefined
  }

/** A list of whatever length and content, at which nobody has looked yet. */
export const anyList = v.custom<readonly unknown[]>(Array.isArray)

/** Those of a list alone that fit; an empty one when it is none. */
export const fittingItems = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.pipe(
    v.fallback(v.optional(anyList, []), []),
    v.transform((given) =>
      given.flatMap((one): v.InferOutput<Schema>[] => {
        const read = v.safeParse(schema, one)
        return read.success ? [read.output] : []
      }),
    ),
  )

/** As many take some 20 ms at the very first time, and 1 ms later on. */
const AT_ONCE = 1_000

/**
 * Those that fit of a list that grows for years, such as that of all conversations: the app answers in between. A form
 * that has one is read by `cleanerInTurns`.
 */
export const fittingInTurns = <Schema extends v.GenericSchema>(schema: Schema) => {
  const fitting = fittingItems(schema)
  return v.pipeAsync(
    anyList,
    v.transformAsync(async (given) => {
      const read: v.InferOutput<Schema>[][] = []
      for (let at = 0; at < given.length; at += AT_ONCE) {
        if (at > 0) await new Promise((next) => setImmediate(next))
        read.push(v.parse(fitting, given.slice(at, at + AT_ONCE)))
      }
      return read.flat()
    }),
  )
}

/** As `cleaner`, for a form with lists that are read in turns. */
export const cleanerInTurns =
  <Schema extends v.GenericSchemaAsync>(schema: Schema) =>
  async (value: unknown): Promise<v.InferOutput<Schema> | undefined> => {
    const read = await v.safeParseAsync(schema, value)
    return read.success ? read.output : undefined
  }

/** A record of those entries alone that fit; an empty one when it is none. */
export const fittingEntries = <Schema extends v.GenericSchema, Key extends string = string>(
  schema: Schema,
  isKey: (key: string) => key is Key = (_): _ is Key => true,
) =>
  v.pipe(
    v.fallback(v.record(v.string(), v.unknown()), {}),
    v.transform((given) => {
      const fitting = Object.entries(given).flatMap(([key, value]) => {
        const read = v.safeParse(schema, value)
        return isKey(key) && read.success ? [[key, read.output] as const] : []
      })
      return Object.fromEntries(fitting) as { readonly [key in Key]?: v.InferOutput<Schema> }
    }),
  )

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
