import type { CaptureAnswer } from '../../profiles.ts'
import type { Session } from '../engine/session.ts'
import type { EnginePage } from '../pages/engine-page.ts'

/** The one partition whose pages the engine lets capture the screen. Only the page below is ever opened in it. */
export const screenPartition = 'own:screen'

/** How often to see whether the page is still of use. */
const rest = 60_000

/**
 * Hands the screen to pages. The engine can't ask us who may capture, so it lets nobody but a page of our own, which
 * passes the picture on to those that the rules allow, over a connection between the two.
 */
export function createDisplayCapture({ openPage }: { openPage(): EnginePage }) {
  let studio: Promise<Session> | undefined

  async function open(): Promise<Session> {
    const page = openPage()
    await page.load(new URL('./screen-page.html', import.meta.url).href)
    const session = await page.session()
    const watch = setInterval(async () => {
      if (!(await call('busy').catch(() => true))) page.close()
    }, rest).unref()
    session.onEnd(() => {
      clearInterval(watch)
      studio = undefined
    })
    return session
  }

  async function call(operation: string, ...values: unknown[]) {
    studio ??= open()
    studio.catch(() => {
      studio = undefined
    })
    const { result, exceptionDetails } = await (await studio).send('Runtime.evaluate', {
      expression: `${operation}(...${JSON.stringify(values)})`,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(`screen capture: ${exceptionDetails.exception?.description}`)
    return result.value
  }

  return {
    /** Begins a capture; answers the offer of a connection that carries it. */
    begin: (asker: string, { sound = false }: CaptureAnswer): Promise<string> => call('begin', asker, sound),
    accept: (asker: string, answer: string): Promise<boolean> => call('accept', asker, answer),
  }
}
