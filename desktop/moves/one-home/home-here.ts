import * as v from 'valibot'
import { type CloudAnswer, readAnswer, readFile } from '../../cloud/sessions/owner-session.ts'
import { cleaner, lenient, withoutMissing } from '../../ground/forms.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import { MOST_BYTES, noAnswerHere } from '../cloud-send/source.ts'
import type { BusyHere, FreezeMarker, HomeHere } from './needs.ts'

const REQUEST_MS = 120_000
const FREEZE = '/api/move/freeze'

const text = lenient(v.string())
const busyForm = cleaner(v.object({ busy: v.string(), what: text }))
const markerForm = cleaner(v.object({ frozen: v.boolean(), cloud: text, place: text }))

/** This computer's server, as moves reach it. */
export function createHomeHere({
  request,
  holding,
}: {
  /** Reaches no server but the one on this computer's own folder. */
  readonly request: ServerRequest
  /** Brings that server back first, and keeps it until the work is done. */
  readonly holding: <Result>(work: () => Promise<Result>) => Promise<Result>
}): HomeHere {
  const call: HomeHere['call'] = async (method, route, json, { timeoutMs = REQUEST_MS } = {}) =>
    readAnswer(await request(route, { method, json, silenceMs: timeoutMs, wholeMs: timeoutMs }))

  async function json(route: string) {
    const { ok, body } = await call('GET', route)
    if (!ok) throw noAnswerHere()
    return body
  }

  async function marker(): Promise<FreezeMarker> {
    const read = markerForm(await json(FREEZE))
    // What can't be understood doesn't mean that the bots live here.
    if (!read) throw noAnswerHere()
    return withoutMissing(read)
  }

  return {
    call,
    json,
    async bytes(route, { timeoutMs = REQUEST_MS } = {}) {
      return readFile(await request(route, { silenceMs: timeoutMs, wholeMs: timeoutMs }), MOST_BYTES)
    },
    async upload(route, body, type = 'application/octet-stream') {
      const headers = { 'content-type': type }
      const answer = await request(route, { method: 'POST', headers, body, silenceMs: REQUEST_MS, wholeMs: REQUEST_MS })
      return readAnswer(answer)
    },
    marker,
    frozen: async () => (await marker()).frozen,
    freeze: async (cloud, place) => readFreezeAnswer(await call('POST', FREEZE, { cloud, place })),
    unfreeze: (how) =>
      holding(async () => {
        const { ok, status } = await call('DELETE', FREEZE, how)
        if (!ok) throw refused('Marlzelk on this computer could not go on again.', status)
      }),
    forget: () =>
      holding(async () => {
        const { ok, status } = await call('POST', '/api/move/forget')
        if (!ok) throw refused("This computer's copy could not be deleted.", status)
      }),
  }
}

/** Work without a name keeps a server from stopping, too. */
export function readFreezeAnswer({ ok, status, body }: CloudAnswer): { readonly frozen: true } | BusyHere {
  const work = status === 409 && busyForm(body)
  if (work) return withoutMissing(work)
  if (ok && markerForm(body)?.frozen) return { frozen: true }
  throw refused('Marlzelk on this computer could not pause.', status)
}

const refused = (sentence: string, status: number) => Object.assign(new Error(sentence), { status })
