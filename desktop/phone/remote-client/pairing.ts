import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import { tryJson } from '../../ground/try-json.ts'
import {
  type DesktopCompanionAccess,
  normalizeDesktopCompanionEndpoint,
  plainName,
  readDesktopCompanionAccess,
} from './access.ts'
import { askThere } from './ask-there.ts'

const WHOLE_MS = 8_000
const MOST_CHARACTERS = 65_536

const paired = cleaner(v.object({ token: v.unknown(), device: v.object({ id: v.unknown() }), serverName: v.unknown() }))
const refusal = cleaner(v.object({ error: v.pipe(v.string(), v.trim(), v.nonEmpty()) }))

/** Makes this app known to another computer, by the code that one shows. Fails with a sentence for the person. */
export async function pairDesktopCompanion({
  address,
  code,
  deviceName,
  env,
  ask = askThere,
  requestId = randomUUID(),
}: {
  readonly address: string
  readonly code: string
  readonly deviceName: string
  readonly env?: NodeJS.ProcessEnv
  readonly ask?: typeof askThere
  readonly requestId?: string
}): Promise<DesktopCompanionAccess> {
  const endpoint = normalizeDesktopCompanionEndpoint(address, env)
  if (!endpoint) throw new Error('Enter the Marlzelk HTTPS companion address or full Tailscale name ending in .ts.net')
  const digits = code.trim()
  if (!/^\d{6}$/.test(digits)) throw new Error('Enter the six-digit code shown on the other computer')

  const name = plainName(deviceName, 'Desktop companion')
  const about = { deviceName: name, platform: process.platform, pairRequestId: requestId }
  const body = JSON.stringify({ code: digits, ...about })
  const { status, text } = await post(ask, endpoint, body).catch((cause) => {
    throw new Error('Could not reach the remote computer', { cause })
  })
  if (status < 200 || status > 299)
    throw new Error(refusal(tryJson(text))?.error ?? `The remote computer answered HTTP ${status}`)
  const { token, device, serverName } = { ...paired(tryJson(text)) }
  const access = readDesktopCompanionAccess({ endpoint, token, deviceId: device?.id, serverName }, env)
  if (!access) throw new Error('The remote computer returned an invalid pairing response')
  return access
}

async function post(ask: typeof askThere, endpoint: string, body: string) {
  const asking = ask(endpoint, '/api/pair', {
    method: 'POST',
    headers: { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) },
  })
  const tooLong = setTimeout(() => asking.destroy(new Error('too long')), WHOLE_MS)
  try {
    asking.end(body)
    const [answer] = (await once(asking, 'response')) as [IncomingMessage]
    let text = ''
    for await (const part of answer.setEncoding('utf8')) {
      text += part
      // What it has to say is far shorter.
      if (text.length > MOST_CHARACTERS) break
    }
    return { status: answer.statusCode ?? 502, text: text.slice(0, MOST_CHARACTERS) }
  } finally {
    clearTimeout(tooLong)
  }
}
