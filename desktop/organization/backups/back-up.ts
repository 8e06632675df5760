import { randomBytes } from 'node:crypto'
import { openAsBlob } from 'node:fs'
import { isRecord } from '../../ground/forms.ts'
import { type BackupRecord, isId, PART_BYTES, readInstructions, readPages, readPlan, record } from './forms.ts'
import { receive } from './receive.ts'
import { refusal } from './refusals.ts'
import type { Transfer } from './transfer.ts'

const ABORT_MS = 10_000
const VERSION = /^[a-z\d][\w .+()-]{0,63}$/i
export const BACKUPS = '/api/desktop/backups'

interface Packed {
  readonly sizeBytes: number
  readonly sha256: string
  readonly appVersion: string
  /** Opens it. The portal alone keeps it. */
  readonly unlockKey: string
}

/** Has this computer's workspace packed, and brings it to the organization's storage. */
export async function backUp(
  transfer: Transfer,
  { clientState, appVersion }: { readonly clientState: unknown; readonly appVersion: string },
): Promise<BackupRecord> {
  const { here, goOn, report, needRoom } = transfer
  if (!VERSION.test(appVersion)) throw refusal('appVersion')
  const pages = readPages(clientState ?? {})
  if (!pages) throw refusal('preferences')
  const unlockKey = randomBytes(32).toString('base64url')
  report('exporting')
  const { id, bytes: sizeBytes } = await here.pack(unlockKey, pages)
  goOn()
  await needRoom(sizeBytes)
  report('reading', 0, sizeBytes)
  const sha256 = await receive(transfer, await here.fetchPacked(id), { size: sizeBytes, phase: 'reading' })
  goOn()
  const done = await upload(transfer, { sizeBytes, sha256, appVersion, unlockKey })
  report('ready', sizeBytes, sizeBytes)
  return done
}

async function upload(transfer: Transfer, packed: Packed): Promise<BackupRecord> {
  const { portal, signal, goOn, report } = transfer
  const { sizeBytes } = packed
  const begun = await portal(BACKUPS, { method: 'POST', body: packed, signal })
  // Before anything else in the answer is looked at: from here on there is something to give up.
  const id = isRecord(begun) && isId(begun.id) ? begun.id : undefined
  try {
    const announced = record(begun, 'uploading', packed)
    if (announced.passwordRequired) throw refusal('oldPortal')
    const { partCount } = readPlan(begun, packed)
    report('uploading', 0, sizeBytes)
    const parts = []
    for (let partNumber = 1; partNumber <= partCount; partNumber += 1) {
      goOn()
      parts.push({ partNumber, etag: await sendPart(transfer, announced, partNumber) })
      report('uploading', Math.min(partNumber * PART_BYTES, sizeBytes), sizeBytes)
    }
    goOn()
    report('completing', sizeBytes, sizeBytes)
    const completed = await portal(`${BACKUPS}/${announced.id}/complete`, { method: 'POST', body: { parts }, signal })
    const done = record(completed, 'ready', announced)
    if (done.passwordRequired) throw refusal('keyLost')
    return done
  } catch (error) {
    // What ended the transfer must not end this as well.
    const abort = { method: 'POST', body: {}, signal: AbortSignal.timeout(ABORT_MS) }
    if (id) await portal(`${BACKUPS}/${id}/abort`, abort).catch(() => {})
    throw error
  }
}

/** Answers the storage's mark of it. */
async function sendPart({ file, portal, storage, signal }: Transfer, { id, sizeBytes }: BackupRecord, part: number) {
  const from = (part - 1) * PART_BYTES
  const to = Math.min(from + PART_BYTES, sizeBytes)
  const asked = await portal(`${BACKUPS}/${id}/parts/${part}`, { method: 'POST', body: {}, signal })
  const link = readInstructions(asked, { partNumber: part, sizeBytes: to - from })
  return storage.put(link, (await openAsBlob(file)).slice(from, to), signal)
}
