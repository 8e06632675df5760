import { LoadError } from '../linux/pages/load-error.ts'

export type Answer = (request: Request) => Response | Promise<Response>

const emptyPage: Answer = () => new Response('', { headers: { 'content-type': 'text/html' } })

/** The network behind every page and fetch. An address that no test speaks for shows an empty page. */
export function createWeb() {
  const answers = new Map<string, Answer>()
  const held = new Map<string, Promise<void>>()
  const requests: Request[] = []

  return {
    web: {
      /** All that was asked of the network, each hop of a redirect by itself. */
      requests,
      reply(url: string, answer: Answer) {
        answers.set(plain(url), answer)
      },
      /** The address can't be reached, for a reason that the engine has a name for. */
      fail(url: string, reason = 'ERR_NAME_NOT_RESOLVED') {
        answers.set(plain(url), ({ url }) => {
          throw new LoadError(url, reason)
        })
      },
      redirect(from: string, to: string) {
        answers.set(plain(from), () => Response.redirect(new URL(to, from)))
      },
      /** Keeps the address from answering until the returned function is called. */
      hold(url: string): () => void {
        const { promise, resolve } = Promise.withResolvers<void>()
        held.set(plain(url), promise)
        return resolve
      },
    },

    /** Fails with a `LoadError`, or with the signal's reason. */
    async open(request: Request): Promise<Response> {
      requests.push(request)
      const wait = held.get(plain(request.url))
      if (wait) await Promise.race([wait, aborted(request.signal)])
      request.signal.throwIfAborted()
      const answer = answers.get(plain(request.url)) ?? emptyPage
      return answer(request.clone())
    },
  }
}

/** An address answers whatever its query and fragment. */
const plain = (url: string) => new URL(url).href.replace(/[?#].*/, '')

const aborted = (signal: AbortSignal) =>
  new Promise<never>((_, fail) => signal.addEventListener('abort', () => fail(signal.reason), { once: true }))
