import type { DrivenBrowser } from '../jobs/mcp/own-ports.ts'

const NAME = /^[\w!#$%&'*+.^`|~-]+$/
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must not stand in a line.
const CONTROL = /[\0-\x08\x0a-\x1f\x7f]/

/**
 * The head of a request as a browser takes it, or nothing for any but one: a WebSocket that drives the browser or a page of
 * it. It has neither the sender's own address for the browser, which that doesn't know, nor where it comes from.
 */
export function rewriteHandshake(head: string, { port, path }: DrivenBrowser): string | undefined {
  const [first = '', ...lines] = head.split('\r\n')
  const [, asked = ''] = /^GET (\S+) HTTP\/1\.1$/.exec(first) ?? []
  const isBrowser = /^\/devtools\/browser([/?]|$)/.test(asked)
  if (!isBrowser && !/^\/devtools\/page\/[a-z\d-]+$/i.test(asked)) return undefined
  // A line break of half its length would bring in a line of its own.
  if ([first, ...lines].some((line) => CONTROL.test(line))) return undefined

  const headers = lines.map((line) => {
    const colon = Math.max(line.indexOf(':'), 0)
    return { line, name: line.slice(0, colon).toLowerCase(), value: line.slice(colon + 1).toLowerCase() }
  })
  const has = (name: string, token: string) =>
    headers.some((one) => one.name === name && one.value.split(',').some((part) => part.trim() === token))
  if (!headers.every(({ name }) => NAME.test(name))) return undefined
  if (!has('upgrade', 'websocket') || !has('connection', 'upgrade')) return undefined

  const host = `Host: 127.0.0.1:${port}`
  const kept = headers.flatMap(({ name, line }) => (name === 'host' || name === 'origin' ? [] : [line]))
  return [`GET ${isBrowser ? path : asked} HTTP/1.1`, host, ...kept, '', ''].join('\r\n')
}
