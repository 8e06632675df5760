import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import * as v from 'valibot'

/** How a test wants this server to behave, from a file in its data folder. Without one it is well and keeps no record. */
const controlForm = v.object({
  /** Writes environment, requests and private messages to `development-server.log`, a JSON line each. */
  record: v.optional(v.boolean(), false),
  listenAfterMs: v.optional(v.number(), 0),
  neverListen: v.optional(v.boolean(), false),
  hearPortAfterMs: v.optional(v.number(), 0),
  ignoreTermination: v.optional(v.boolean(), false),
  pid: v.optional(v.number()),
  /** Ends with this code instead of starting. */
  exitCode: v.optional(v.number()),
  /** Answers by path, in place of the server's own. */
  answers: v.optional(v.record(v.string(), v.object({ status: v.optional(v.number(), 200), body: v.unknown() })), {}),
})
export type Control = v.InferOutput<typeof controlForm>

/** Read at each look, so that a test can change its mind. */
export function readControl(dataDir: string): Control {
  let given: unknown = {}
  try {
    given = JSON.parse(readFileSync(join(dataDir, 'development-server.json'), 'utf8'))
  } catch {
    // No file, no wishes.
  }
  return v.parse(controlForm, given)
}

export type Record = (kind: 'environment' | 'request' | 'message', detail: object) => void

export function createRecord(dataDir: string): Record {
  return (kind, detail) => {
    if (!readControl(dataDir).record) return
    appendFileSync(join(dataDir, 'development-server.log'), `${JSON.stringify({ kind, ...detail })}\n`, { mode: 0o600 })
  }
}
