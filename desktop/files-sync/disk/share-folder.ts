import { whatIsAt } from '../landing.ts'
import { notUnderstood } from '../sync-client.ts'
import { carryOut, type FolderPassResult, newResult, noteFailure, settleStatus } from './carry-out.ts'
import { type Delete, planShare, type Upload } from './plan.ts'
import { cloudFiles, type FolderPass, scanFolder } from './read-both-sides.ts'

const NOTED_AT_ONCE = 100

/** What the person said of files that are gone here. They were shown so many. */
export type DeletesAnswer = 'keep' | { readonly remove: number }

interface SharePass extends FolderPass {
  readonly answer?: DeletesAnswer | undefined
  /** The folder was moved, and may be another one: nothing is removed without the person's word. */
  readonly asksFirst?: boolean
  readonly progress?: (result: FolderPassResult) => void
}

/** Takes one folder to My Cloud. What is here wins over what bots made of it there; what they added stays theirs. */
export async function shareFolder(pass: SharePass): Promise<FolderPassResult> {
  const { client, state, folderId, local, answer, asksFirst = false, goesOn = () => true, progress = () => {} } = pass
  const result = newResult()
  const missing = (): FolderPassResult => ({ ...newResult(), status: 'missing' })
  const root = whatIsAt(local)
  if (!root?.isDirectory()) return missing()
  const { base, scan } = await scanFolder(pass)
  // A drive that was pulled out meanwhile reads as a folder with half of its files.
  const after = whatIsAt(local)
  if (after?.ino !== root.ino || after.dev !== root.dev) return missing()

  const { entries: pc, keptDirs, waiting, cutShort, againInMs } = scan
  const cloud = await cloudFiles(pass)
  const { uploads, deletes, records, forgets, ask } = planShare({ base, pc, cloud, keptDirs })
  result.files = [...pc.values()].filter((entry) => !('kept' in entry)).length
  result.done = result.files - uploads.length - waiting
  result.unfinished = cutShort
  result.againInMs = againInMs
  const isAnswered = answer === 'keep' || (answer !== undefined && deletes.length <= answer.remove)
  // The person is asked at once: files that are on their way can take hours.
  if ((ask || asksFirst) && !isAnswered) result.pendingDeletes = deletes.length
  state.atOnce(() => {
    for (const { path, ...row } of records) state.setBase(folderId, path, row)
    for (const path of forgets) state.dropBase(folderId, path)
  })
  progress(result)

  const needs = { state, folderId, result, goesOn }
  state.atOnce(() => {
    for (const path of scan.unreadable) noteFailure(needs, path, 'It can’t be read.')
  })
  /** Noted together, since each note waits for the disk. Where they are lost, both sides are found to be alike. */
  const sent: Upload[] = []
  const noteSent = () =>
    state.atOnce(() => {
      for (const { path, ...row } of sent.splice(0)) state.setBase(folderId, path, row)
    })
  await carryOut(
    uploads.toSorted((a, b) => a.size - b.size),
    needs,
    async (upload) => {
      const came = await sendFile(upload)
      if (came === 'full') result.waitingBytes += upload.size
      if (came !== 'sent') return
      sent.push(upload)
      if (sent.length === NOTED_AT_ONCE) noteSent()
      result.done += 1
      progress(result)
    },
  ).finally(noteSent)

  if (answer === 'keep') {
    // They stay there as if a bot had made them.
    state.atOnce(() => {
      for (const { path } of deletes) state.dropBase(folderId, path)
    })
  } else if (result.pendingDeletes === 0) {
    // They are soon done, and the person's word counts for this pass alone.
    await carryOut(deletes, { ...needs, goesOn: () => true }, removeThere)
  }
  return settleStatus(result)

  async function sendFile(upload: Upload, again = false): Promise<'sent' | 'full' | 'paused'> {
    const { path, file, size, mtimeMs, sha256, baseSha256 } = upload
    const outcome = await client.upload({ folderId, path, file, size, mtimeMs, sha256, baseSha256, goesOn })
    if ('ok' in outcome) return 'sent'
    if ('full' in outcome) return 'full'
    if ('paused' in outcome) {
      result.unfinished = true
      return 'paused'
    }
    const there = outcome.current?.sha256 ?? null
    if (there === sha256) return 'sent'
    if (again) throw new Error('It kept changing on My Cloud; it will be sent again.')
    return sendFile({ ...upload, baseSha256: there }, true)
  }

  async function removeThere({ path, baseSha256 }: Delete) {
    const [came] = await client.ops(folderId, [{ op: 'delete', path, baseSha256 }])
    // One that a bot changed since stays there.
    if (!came) throw notUnderstood()
    state.dropBase(folderId, path)
  }
}
