import { isRecord } from '../../ground/forms.ts'
import { BACKUPS } from './back-up.ts'
import { isId, type Preview, record } from './forms.ts'
import { receive } from './receive.ts'
import { refusal } from './refusals.ts'
import type { Transfer } from './transfer.ts'

const [SHORTEST, LONGEST] = [12, 1_024]

/** Brings a backup back as far as this computer's server, which opens it and says what is in it. Nothing is replaced. */
export async function prepareRestore(transfer: Transfer, wanted: unknown): Promise<Preview> {
  const { portal, storage, here, file, signal, goOn, report, needRoom } = transfer
  const { id, password: typed } = isRecord(wanted) ? wanted : {}
  if (!isId(id)) throw refusal('noChoice')
  const answer = await portal(`${BACKUPS}/${id}/download`, { method: 'POST', body: {}, signal })
  const { sizeBytes: size, sha256, ...backup } = record(answer, 'ready')
  const { unlockKey, ...link } = Object(answer)
  // What the person types opens none whose key the portal keeps, also where it has lost that.
  const password = backup.passwordRequired ? typed : unlockKey
  if (typeof password !== 'string' || password.length < SHORTEST || password.length > LONGEST) throw refusal('password')
  if (backup.id !== id) throw refusal('otherBackup')
  storage.check(link)

  // What came, the server's copy of it, what is in that, and the room where that is made ready.
  await needRoom(size * 4)
  goOn()
  report('downloading', 0, size)
  const digest = await receive(transfer, await storage.get(link, signal), { size, phase: 'downloading' })
  report('validating', size, size)
  if (digest !== sha256) throw refusal('otherBytes')
  await needRoom(size * 3)
  goOn()
  report('preparing', 0, size)
  const staged = await here.stage(file)
  await needRoom(size * 2)
  goOn()
  const preview = await here.open(staged, password)
  report('ready', size, size)
  return preview
}
