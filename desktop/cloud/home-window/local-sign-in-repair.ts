import type { Cookies } from '../../../platform/profiles.ts'
import type { AppWindow } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import type { Log } from '../../ground/log.ts'
import { TOKEN_PREFIXES } from '../../ground/token-forms.ts'

/** A page that still can't sign in then asks for a code, in place of loading for ever. */
const LOCAL_REPAIR_EVERY_MS = 60_000

/**
 * For a window that reads as signed out of this computer's own server: its page loaded before the server knew the
 * window, or it has a session there that has ended, which the server reads before anything else.
 */
export function createLocalSignInRepair({
  ready,
  origin,
  cookies,
  window,
  clock = realClock,
  log,
}: {
  /** Whether the app's own server serves. */
  ready: () => boolean
  /** The server's. */
  origin: () => string
  cookies: () => Pick<Cookies, 'list' | 'remove'>
  window: () => { readonly page: Pick<AppWindow['page'], 'reload'> } | undefined
  clock?: Clock
  log: Log
}) {
  let lastAt = Number.NEGATIVE_INFINITY

  return async () => {
    if (!ready()) throw new Error("this computer's server is not ready")
    if (clock.now() - lastAt < LOCAL_REPAIR_EVERY_MS) throw new Error('already tried signing this window in again')
    lastAt = clock.now()

    const at = origin()
    const sessions = `${TOKEN_PREFIXES.session}${new URL(at).port}_`
    const ended = (await cookies().list(at)).filter(({ name }) => name.startsWith(sessions))
    for (const { name } of ended) await cookies().remove(at, name)
    log(`own window read signed out: ${ended.length} session cookie(s) dropped, loading it again`)
    window()?.page.reload()
  }
}
