import * as v from 'valibot'

/** By which a place knows a bot, a chat or whatever else it keeps. */
export const id = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
