import * as v from 'valibot'
import type { Cookies } from '../../../platform/profiles.ts'
import { succeeds } from '../../ground/steps.ts'
import { type CookieImportResult, type CookieSource, cookieSourceId, type PaneCookie } from './browser-pane-wire.ts'
import { whoseForm } from './panel.ts'
import type { ServerLine } from './server-line.ts'

const ANSWER_MS = 10_000
/** The person may first have to let their browser's keyring be read. */
const IMPORT_MS = 180_000

const site = { ...whoseForm.entries, site: v.pipe(v.string(), v.maxLength(2048)) }
const offerForm = v.object({ ...site, source: v.optional(cookieSourceId) })
const importForm = v.object({
  ...site,
  source: cookieSourceId,
  profile: v.pipe(v.string(), v.nonEmpty(), v.maxLength(512)),
})

/**
 * The person brings a site's sign-in from a browser of their own into a bot's. The server reads that one and decides: here
 * names and counts pass, and the cookies themselves go straight to where they are to be.
 */
export function createSignInImport(line: ServerLine) {
  return {
    async sources(): Promise<readonly CookieSource[]> {
      const answer = await line.ask({ op: 'cookie-sources' }, 'cookie-sources-result', ANSWER_MS)
      return answer?.sources ?? []
    },
    async offer(input: unknown): Promise<{ offered: boolean; reason?: string }> {
      const { source: _, ...about } = read(offerForm, input)
      const answer = await line.ask({ op: 'cookie-offer', ...about }, 'cookie-offer-result', ANSWER_MS)
      const { offered, reason } = answer ?? { offered: false, reason: 'unreadable' }
      return { offered, ...(reason && { reason }) }
    },
    async import(input: unknown): Promise<CookieImportResult> {
      const about = read(importForm, input)
      const answer = await line.ask({ op: 'cookie-import', ...about }, 'cookie-import-result', IMPORT_MS)
      return answer?.result ?? { ok: false, reason: 'unreadable' }
    },
  }
}

function read<Form extends v.GenericSchema>(form: Form, input: unknown): v.InferOutput<Form> {
  const found = v.safeParse(form, input)
  if (!found.success) throw new Error('Sign-in import input is invalid')
  return found.output
}

const SAME_SITE = { unspecified: undefined, no_restriction: 'none', lax: 'lax', strict: 'strict' } as const

/** Those that the engine refuses are counted, and never named. */
export async function writeCookies(cookies: Cookies, given: readonly PaneCookie[]) {
  let written = 0
  for (const { url, sameSite, expirationDate: expires, domain, ...cookie } of given) {
    const strict = SAME_SITE[sameSite]
    const more = {
      ...(strict && { sameSite: strict }),
      ...(expires !== undefined && { expires }),
      ...(domain && { domain }),
    }
    if (await succeeds(cookies.set(url, { ...cookie, ...more }))) written += 1
  }
  return { written, refused: given.length - written }
}
