/** What one argument may be, in the words in which bots read it. */
interface ArgumentForm {
  readonly type: 'integer' | 'number' | 'boolean' | 'string'
  readonly enum?: readonly string[]
  readonly description: string
}
export type ArgumentForms = Readonly<Record<string, ArgumentForm>>
export type Arguments = Readonly<Record<string, unknown>>

const fits = (value: unknown, { type, enum: options }: ArgumentForm) =>
  (type === 'integer'
    ? Number.isSafeInteger(value)
    : type === 'number'
      ? Number.isFinite(value)
      : typeof value === type) &&
  (!options || options.includes(value as string))

/** Answers the arguments, or fails: a call whose wish is only half understood could do something else. */
export function readArguments(
  given: unknown,
  { forms, required = [] }: { forms: ArgumentForms; required?: readonly string[] },
): Arguments {
  if (typeof given !== 'object' || given === null || Array.isArray(given))
    throw new Error('Arguments must be an object.')
  const asked = given as Arguments
  for (const [name, value] of Object.entries(asked)) {
    const form = Object.hasOwn(forms, name) ? forms[name] : undefined
    if (!form) throw new Error(`This driver knows no argument "${name}" here.`)
    if (!fits(value, form)) throw new Error(`"${name}" has a value that doesn’t fit.`)
  }
  const missing = required.find((name) => asked[name] === undefined)
  if (missing) throw new Error(`"${missing}" is missing.`)
  return asked
}
