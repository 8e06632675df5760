import { createHmac, randomBytes } from 'node:crypto'
import * as v from 'valibot'
import { cleaner } from '../../ground/forms.ts'
import type { Log } from '../../ground/log.ts'
import { reasonOf } from '../../ground/steps.ts'
import type { PrivateReceiver } from '../server-child/private-port.ts'
import type { SaveWorkspaceCredential } from './credential-saves.ts'

const MOST_DONE = 512
const REASON_LENGTH = 180

const requestForm = v.object({
  type: v.literal('marlzelk:phone-secret-save'),
  requestId: v.pipe(v.string(), v.regex(/^[\w-]{1,80}$/)),
  /** The name of a saved key. */
  target: v.pipe(v.string(), v.regex(/^[A-Za-z][A-Za-z0-9]{0,63}$/)),
  value: v.pipe(v.string(), v.trim(), v.nonEmpty(), v.maxBytes(4_096)),
})
const readRequest = cleaner(requestForm)
type Request = v.InferOutput<typeof requestForm>

/** Saves what phones sealed and the server opened. */
export function createPhoneSecretReceiver({
  save,
  log,
}: {
  readonly save: SaveWorkspaceCredential
  readonly log: Log
}): PrivateReceiver {
  const saveOnce = createSaveOnce(save)
  return {
    name: 'phone secrets',
    receive(child, message) {
      const request = readRequest(message)
      if (!request) return false
      void saveOnce(request).then((result) => {
        try {
          child.post(result)
        } catch (error) {
          log(`phone credential save result failed: ${reasonOf(error)}`)
        }
      })
      return true
    },
  }
}

/**
 * A phone that hears nothing sends the same request again: it is saved once, and has the same answer each time. What failed is
 * tried anew. Nothing of a secret is kept once its save has ended.
 */
function createSaveOnce(save: SaveWorkspaceCredential) {
  const key = randomBytes(32)
  const underWay = new Map<string, { readonly mark: string; readonly result: Promise<object> }>()
  /** By request, the longest unused first. */
  const done = new Map<string, { readonly target: string; readonly result: object }>()

  return async (request: Request): Promise<object> => {
    const { requestId, target, value } = request
    const mark = createHmac('sha256', key).update(`${target}\0${value}`).digest('base64url')
    const now = underWay.get(requestId)
    if (now) return now.mark === mark ? now.result : otherRequest(request)
    const before = done.get(requestId)
    if (before && before.target !== target) return otherRequest(request)
    if (before) {
      remember(requestId, before)
      return before.result
    }
    const result = run(request).finally(() => underWay.delete(requestId))
    underWay.set(requestId, { mark, result })
    return result
  }

  async function run(request: Request) {
    const { requestId, target, value } = request
    try {
      await save(target, value)
    } catch (error) {
      return resultOf(request, reasonOf(error))
    }
    const result = resultOf(request)
    remember(requestId, { target, result })
    return result
  }

  function remember(requestId: string, one: { readonly target: string; readonly result: object }) {
    done.delete(requestId)
    done.set(requestId, one)
    const [oldest] = done.keys()
    if (done.size > MOST_DONE && oldest) done.delete(oldest)
  }
}

const otherRequest = (request: Request) => resultOf(request, 'The credential save retry did not match')

function resultOf({ requestId }: Request, reason?: string) {
  const error = reason?.trim().slice(0, REASON_LENGTH)
  const result = { type: 'marlzelk:phone-secret-save-result', requestId, ok: reason === undefined }
  return error ? { ...result, error } : result
}
