import { setTimeout as sleep } from 'node:timers/promises'
import { until } from './app.ts'

interface Target {
  readonly type: string
  readonly url: string
  readonly title: string
  readonly webSocketDebuggerUrl: string
}

/** Pages that the app keeps ready, with nothing on them, and the one behind its own extension. */
const EMPTY = /^$|^chrome-extension:|\/blank-page-/

/** Looks at and into the pages of a running app, through the port that it opens for tests. */
export function pagesAt(port: number) {
  const targets = async (): Promise<Target[]> => {
    const asked = fetch(`http://127.0.0.1:${port}/json`, { signal: AbortSignal.timeout(5_000) })
    const all = await asked.then((answer) => answer.json() as Promise<Target[]>).catch(() => [])
    return all.filter(({ type, url }) => type === 'page' && !EMPTY.test(url))
  }
  const intoPage = ({ webSocketDebuggerUrl }: Target) => ({
    run: (script: string) => evaluate(webSocketDebuggerUrl, script),
  })
  /** The page that shows this text, once there is one. */
  async function showing(text: string, limitMs?: number) {
    let seen: unknown[] = []
    const find = async () => {
      const said: unknown[] = []
      const looks = (await targets()).map(async ({ url, webSocketDebuggerUrl }) => {
        const run = (script: string) => evaluate(webSocketDebuggerUrl, script)
        const words = await run('document.body?.innerText').catch((error) => error.message)
        said.push([url.slice(0, 80), words])
        if (!String(words).includes(text)) throw new Error('another page')
        return { run }
      })
      seen = said
      // A page that says nothing holds up no look at the others.
      return Promise.race([Promise.any(looks).catch(() => undefined), sleep(3_000, undefined, { ref: false })])
    }
    return until(`a page that says "${text}"`, find, limitMs).catch((error) => {
      throw new Error(`${error.message}; there were ${JSON.stringify(seen)}`)
    })
  }
  return {
    targets,
    showing,
    /** The names of the window's cookies for an address. */
    async cookies(url: string): Promise<string[]> {
      const [target] = await targets()
      if (!target) throw new Error('there is no page')
      const { result } = await lineTo(target.webSocketDebuggerUrl).ask('Network.getCookies', { urls: [url] })
      return (result.cookies ?? []).map(({ name }) => name)
    },
    /** The page at an address that begins so, once there is one. */
    async at(start: string) {
      let seen: readonly Target[] = []
      const find = async () => {
        seen = await targets()
        const target = seen.find(({ url }) => url.startsWith(start))
        return target && intoPage(target)
      }
      return until(`a page at ${start}`, find).catch((error) => {
        throw new Error(`${error.message}; there were ${seen.map(({ url }) => url).join(', ')}`)
      })
    },
    /** Picks the row that begins so in the open menu, which is the page that says this. */
    async pick(row: string, says = row) {
      await showing(says)
      const found = `[...document.querySelectorAll('[data-row]')].find((row) => row.innerText.startsWith('${row}'))`
      // A menu hears no click before it stands. Its page is kept for the next one, in which nobody wants this row again.
      const press = `clearInterval(globalThis.picking); globalThis.picking = setInterval(() => ${found}?.click(), 200)`
      for (const { webSocketDebuggerUrl } of await targets()) evaluate(webSocketDebuggerUrl, press).catch(() => {})
    },
  }
}

async function evaluate(address: string, expression: string): Promise<unknown> {
  const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
  const { result, error } = await lineTo(address).ask('Runtime.evaluate', params)
  if (error) throw new Error(error.message)
  if (result.exceptionDetails) throw new Error(result.exceptionDetails.exception?.description ?? 'the script failed')
  return result.result.value
}

interface Answer {
  readonly result: {
    readonly cookies?: readonly { readonly name: string }[]
    readonly result: { readonly value?: unknown }
    readonly exceptionDetails?: { readonly exception?: { readonly description?: string } }
  }
  readonly error?: { readonly message: string }
}

/** Kept open from look to look: opening them anew each time takes more of the computer than all else in a look. */
const lines = new Map<string, ReturnType<typeof openLine>>()

function lineTo(address: string) {
  const line = lines.get(address) ?? openLine(address)
  lines.set(address, line)
  return line
}

function openLine(address: string) {
  const socket = new WebSocket(address)
  const asked = new Map<number, PromiseWithResolvers<Answer>>()
  const opened = new Promise((done) => {
    socket.onopen = done
  })
  let last = 0
  socket.onmessage = ({ data }) => {
    const answer = JSON.parse(String(data))
    asked.get(answer.id)?.resolve(answer)
  }
  socket.onclose = () => {
    lines.delete(address)
    for (const { reject } of asked.values()) reject(new Error('the page is gone'))
  }
  return {
    async ask(method: string, params: object): Promise<Answer> {
      const id = ++last
      const answer = Promise.withResolvers<Answer>()
      asked.set(id, answer)
      // A page that moves on at this very moment may never answer.
      const limit = setTimeout(() => {
        answer.reject(new Error('the page said nothing for 20 s'))
        socket.close()
      }, 20_000)
      void opened.then(() => socket.send(JSON.stringify({ id, method, params })))
      return answer.promise.finally(() => {
        clearTimeout(limit)
        asked.delete(id)
      })
    },
  }
}
