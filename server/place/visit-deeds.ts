import type { Deed } from './deeds.ts'
import type { LentLinks } from './lent-links.ts'

const PAGE_MS = 30_000

interface Said {
  readonly id?: number
  readonly method?: string
  readonly result?: Readonly<Record<string, unknown>>
  readonly error?: { readonly message: string }
}

/** Bots browse by way of the person's computer, in a browser of their own there or, if the person lends it, in theirs. */
export const visitDeeds = ({ browserPort }: Pick<LentLinks, 'browserPort'>): readonly Deed[] => [
  {
    told: /^visit (\S+?)( in my browser)?$/i,
    async does({ bot }, address = '', mine) {
      const port = await browserPort(mine ? { chrome: true } : { browser: bot })
      return { says: await titleOf(/^[a-z]+:\/\//i.test(address) ? address : `http://${address}`, port) }
    },
  },
]

/** Opens a page in the browser that is driven at a port, and closes it again. */
async function titleOf(url: string, port: number): Promise<string> {
  const line = new WebSocket(`ws://127.0.0.1:${port}/devtools/browser`)
  const waiting = new Map<number | string, PromiseWithResolvers<Said>>()
  const fail = (why: string) => () => {
    for (const { reject } of waiting.values()) reject(new Error(why))
  }
  function hear(what: number | string) {
    const answer = Promise.withResolvers<Said>()
    waiting.set(what, answer)
    return answer.promise
  }
  let last = 0
  async function ask(method: string, params: object = {}, sessionId?: unknown) {
    last += 1
    const answer = hear(last)
    line.send(JSON.stringify({ id: last, method, params, sessionId }))
    const { result = {}, error } = await answer
    if (error) throw new Error(error.message)
    return result
  }
  line.onmessage = ({ data }) => {
    const said: Said = JSON.parse(data)
    waiting.get(said.id ?? said.method ?? '')?.resolve(said)
  }
  line.onopen = () => waiting.get('open')?.resolve({})
  line.onerror = line.onclose = fail('The browser on your computer has ended.')
  const limit = setTimeout(fail('The page takes too long.'), PAGE_MS)
  try {
    await hear('open')
    const { targetId } = await ask('Target.createTarget', { url: 'about:blank' })
    const { sessionId } = await ask('Target.attachToTarget', { targetId, flatten: true })
    await ask('Page.enable', {}, sessionId)
    const loaded = hear('Page.loadEventFired')
    // Nobody waits for it where the page can't be reached.
    loaded.catch(() => {})
    const { errorText } = await ask('Page.navigate', { url }, sessionId)
    if (errorText) throw new Error(`${url}: ${errorText}`)
    await loaded
    const { result } = await ask('Runtime.evaluate', { expression: 'document.title || location.href' }, sessionId)
    await ask('Target.closeTarget', { targetId })
    return String(Object(result).value)
  } finally {
    clearTimeout(limit)
    line.close()
  }
}
