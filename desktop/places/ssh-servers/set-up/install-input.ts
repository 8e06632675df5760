import * as v from 'valibot'

const whole = v.fallback(v.optional(v.pipe(v.number(), v.integer())), undefined)
const input = v.fallback(
  v.object({
    /** A name of the person's SSH settings, or a user at an address. */
    target: v.fallback(v.string(), ''),
    name: v.fallback(v.string(), ''),
    sshPort: whole,
    /** On which the server should listen there. */
    port: whole,
    /** Below the home folder there. */
    folder: v.fallback(v.optional(v.string()), undefined),
  }),
  { target: '', name: '' },
)
export type InstallInput = v.InferOutput<typeof input>

/** What the page asks for. The set-up itself refuses what can't be. */
export const readInput = (given: unknown): InstallInput => v.parse(input, given)
