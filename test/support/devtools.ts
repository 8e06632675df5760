import { until } from './app.ts'

interface Target {
  readonly type: string
  readonly url: string
  readonly title: string
  readonly webSocketDebuggerUrl: string
}

/** Looks at and into the pages of a running app, through the port that it opens for tests. */
export function pagesAt(port: number) {
  const targets = async (): Promise<Target[]> => {
    const answer = await fetch(`http://127.0.0.1:${port}/json`).catch(() => undefined)
    return answer ? ((await answer.json()) as Target[]).filter(({ type }) => type === 'page') : []
  }
  const intoPage = ({ webSocketDebuggerUrl }: Target) => ({
    run: (script: string) => evaluate(webSocketDebuggerUrl, script),
  })
  /** The page that shows this text, once there is one. */
  async function showing(text: string) {
    let seen: unknown[] = []
    const find = async () => {
      const said: unknown[] = []
      for (const { url, webSocketDebuggerUrl } of await targets()) {
        const run = (script: string) => evaluate(webSocketDebuggerUrl, script)
        const words = await run('document.body?.innerText').catch((error) => error.message)
        if (String(words).includes(text)) return { run }
        said.push([url.slice(0, 80), words])
      }
      seen = said
      return undefined
    }
    return until(`a page that says "${text}"`, find).catch((error) => {
      throw new Error(`${error.message}; there were ${JSON.stringify(seen)}`)
    })
  }
  return {
    targets,
    showing,
    /** The page at an address that begins so, once there is one. */
    at: (start: string) =>
      until(`a page at ${start}`, async () => {
        const target = (await targets()).find(({ url }) => url.startsWith(start))
        return target && intoPage(target)
      }),
    /** Picks the row that begins so in the open menu, which is the page that says this. */
    async pick(row: string, says = row) {
      const menu = await showing(says)
      const found = `[...document.querySelectorAll('[data-row]')].find((row) => row.innerText.startsWith('${row}'))`
      // A menu hears no click before it stands.
      await menu.run(`setInterval(() => ${found}?.click(), 200)`)
    },
  }
}

async function evaluate(address: string, expression: string): Promise<unknown> {
  const socket = new WebSocket(address)
  await new Promise((done, fail) => {
    socket.onopen = done
    socket.onerror = () => fail(new Error('the page is gone'))
  })
  const answered = new Promise<string>((done, fail) => {
    socket.onmessage = ({ data }) => done(String(data))
    socket.onclose = () => fail(new Error('the page is gone, or said nothing for 20 s'))
  })
  // A page that moves on at this very moment may never answer.
  const limit = setTimeout(() => socket.close(), 20_000)
  const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  const { result, error } = JSON.parse(await answered.finally(() => clearTimeout(limit)))
  socket.close()
  if (error) throw new Error(error.message)
  if (result.exceptionDetails) throw new Error(result.exceptionDetails.exception?.description ?? 'the script failed')
  return result.result.value
}
