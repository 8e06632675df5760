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
  return {
    targets,
    /** The page that shows this text, once there is one. */
    showing: (text: string) =>
      until(`a page that says "${text}"`, async () => {
        for (const { webSocketDebuggerUrl } of await targets()) {
          const run = (script: string) => evaluate(webSocketDebuggerUrl, script)
          if (await run(`document.body?.innerText.includes(${JSON.stringify(text)})`).catch(() => false)) return { run }
        }
        return undefined
      }),
  }
}

async function evaluate(address: string, expression: string): Promise<unknown> {
  const socket = new WebSocket(address)
  await new Promise((done, fail) => {
    socket.onopen = done
    socket.onerror = () => fail(new Error('the page is gone'))
  })
  const answered = new Promise<string>((done) => {
    socket.onmessage = ({ data }) => done(String(data))
  })
  const params = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
  socket.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  const { result } = JSON.parse(await answered)
  socket.close()
  if (result.exceptionDetails) throw new Error(result.exceptionDetails.exception?.description ?? 'the script failed')
  return result.result.value
}
