import type { Profile } from '../../profiles.ts'
import { updateFailure } from './update-failure.ts'

const SILENCE_MS = 30_000

/** What an address sends, piece by piece. Fails once nothing has come for too long. */
export async function* receive(address: string, fetch: Profile['fetch']): AsyncGenerator<Uint8Array> {
  const end = new AbortController()
  const silence = setTimeout(() => end.abort(), SILENCE_MS).unref()
  try {
    const { ok, status, body } = await fetch(address, {
      signal: end.signal,
      redirect: 'error',
      credentials: 'omit',
      cache: 'no-store',
    }).catch(brokeOff)
    if (!ok) throw status >= 500 ? new Error(`HTTP ${status}`) : updateFailure('feed', `HTTP ${status}`)
    const reader = body?.getReader()
    for (;;) {
      silence.refresh()
      const part = await reader?.read().catch(brokeOff)
      if (!part || part.done) return
      yield part.value
    }
  } finally {
    clearTimeout(silence)
    end.abort()
  }
}

function brokeOff(error: unknown): never {
  const { cause = error } = Object(error)
  // Whoever answers there can't be trusted: only this error says so.
  if (/CERT|TLS|SSL|VERIFY/.test(Object(cause).code)) throw cause
  throw updateFailure('broken', 'the transfer broke off', error)
}
