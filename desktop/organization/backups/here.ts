import { openAsBlob } from 'node:fs'
import { readJson } from '../../ground/requests.ts'
import type { ServerRequest } from '../../this-computer/workspaces/own-copy-guard.ts'
import { readExport, readPreview, readReceipt } from './forms.ts'
import { refusal } from './refusals.ts'

const BACKUP = '/api/workspace-backup'
const ANSWER_MAX_BYTES = 2 * 2 ** 20
const RECEIPT_MAX_BYTES = 4_096

type Refusal = Parameters<typeof refusal>[0]
const NO_JSON: Readonly<Record<string, Refusal>> = {
  empty: 'emptyAnswer',
  'too large': 'longAnswer',
  'not JSON': 'oddAnswer',
}
const NO_RECEIPT: Readonly<Record<string, Refusal>> = {
  empty: 'emptyReceipt',
  'too large': 'longReceipt',
  'not JSON': 'oddReceipt',
}

/** This computer's server, which alone packs, opens and replaces a workspace. */
export function createHere({ request, signal }: { readonly request: ServerRequest; readonly signal: AbortSignal }) {
  async function ask(route: string, json: object, refusals: Readonly<Record<number, Refusal>> = {}) {
    const answer = await request(`${BACKUP}/${route}`, { method: 'POST', json, signal })
    if (answer.ok) return jsonOf(answer, ANSWER_MAX_BYTES, NO_JSON)
    await answer.body?.cancel()
    const usual: Readonly<Record<number, Refusal>> = { 401: 'noOwner', 403: 'noOwner', 409: 'atWork', 503: 'atWork' }
    throw refusal({ ...usual, ...refusals }[answer.status] ?? 'localFailed')
  }

  return {
    /** Packs everything here, with what the page keeps by itself, so that only this key opens it. */
    pack: async (password: string, clientState: object) => readExport(await ask('export', { password, clientState })),
    fetchPacked: (id: string) => request(`${BACKUP}/download/${id}`, { signal }),
    /** Hands a backup over. Answers by which id the server keeps it. */
    async stage(file: string): Promise<string> {
      const body = await openAsBlob(file)
      const headers = { 'content-type': 'application/octet-stream', 'content-length': String(body.size) }
      const answer = await request(`${BACKUP}/upload`, { method: 'POST', headers, body, signal })
      if (answer.ok) return readReceipt(await jsonOf(answer, RECEIPT_MAX_BYTES, NO_RECEIPT)).id
      await answer.body?.cancel()
      throw refusal('notStaged')
    },
    open: async (id: string, password: string) =>
      readPreview(await ask('preview', { id, password }, { 400: 'notOpened' })),
  }
}
export type Here = ReturnType<typeof createHere>

async function jsonOf(answer: Response, maxBytes: number, otherwise: Readonly<Record<string, Refusal>>) {
  const read = await readJson(answer, maxBytes)
  if (typeof read === 'string') throw refusal(otherwise[read] ?? 'oddAnswer')
  return read.json
}
