import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'

const MOST_BYTES = 65_536

export function answerJson(response: ServerResponse, status: number, value: unknown) {
  const body = JSON.stringify(value)
  response.writeHead(status, {
    'content-type': 'application/json',
    'content-length': Buffer.byteLength(body),
    'cache-control': 'no-store',
  })
  response.end(body)
}
export const refuse = (response: ServerResponse, status: number, error: string) =>
  answerJson(response, status, { error })

/** Nothing for a body that is none, or far too big. */
export async function readBody(request: IncomingMessage): Promise<Readonly<Record<string, unknown>> | undefined> {
  let text = ''
  for await (const part of request.setEncoding('utf8')) {
    text += part
    if (text.length > MOST_BYTES) return undefined
  }
  try {
    const body = JSON.parse(text || '{}')
    return body instanceof Object ? body : undefined
  } catch {
    return undefined
  }
}

export function isSame(secret: string, given: unknown): boolean {
  const [one, other] = [Buffer.from(secret), Buffer.from(String(given ?? ''))]
  return secret !== '' && one.length === other.length && timingSafeEqual(one, other)
}
