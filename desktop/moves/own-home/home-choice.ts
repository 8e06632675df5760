import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { identity } from '../../places/places-together/who-answers.ts'

const form = cleaner(
  v.object({
    v: v.literal(1),
    id: v.string(),
    origin: v.pipe(v.string(), v.regex(/^https?:\/\/[^/\s]+$/)),
    environmentId: identity,
    name: v.pipe(v.string(), v.regex(/\S/)),
    isLeft: lenient(v.boolean()),
  }),
)

/** The server of the person's own that they made their bots' home, as it was when they did. */
export interface HomeChoice {
  /** The saved place's. Another one may stand for the server by now. */
  readonly id: string
  readonly origin: string
  /** Who answered there. Nobody else gets anything of this computer's. */
  readonly environmentId: string
  readonly name: string
  /** The person goes on here, since another server answers in its place. */
  readonly isLeft?: boolean | undefined
}

export const readHomeChoice = (value: unknown): HomeChoice | null => form(value) ?? null

/** The one writer of the person's choice. */
export function createHomeChoice({ file, now = Date.now }: { readonly file: JsonFile; readonly now?: () => number }) {
  let kept: HomeChoice | null | undefined

  return {
    /** Fails while the file can't be read: nobody knows then whether there is one. */
    read(): HomeChoice | null {
      if (kept === undefined) kept = readHomeChoice(file.read())
      return kept
    },
    write(choice: HomeChoice | null) {
      file.write(choice && { v: 1, ...choice, at: now() })
      kept = choice
    },
  }
}
