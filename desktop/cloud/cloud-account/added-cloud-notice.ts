import type { Desk, Note } from '../../../platform/desk.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { CloudAccountState } from '../clouds/account-state.ts'
import { isThere } from './add-cloud-view.ts'

/** Tells the person that a Cloud they bought is ready: once in a launch, by a note or by the sheet in front of them. */
export function createAddedCloudNotice({
  desk,
  sheetInFront,
  open,
  shown,
  t,
}: {
  desk: Pick<Desk, 'note'>
  /** Whether the person looks at the sheet in which they bought it. */
  sheetInFront: () => boolean
  open: (cloudId: string) => unknown
  /** The purchase is over. */
  shown: () => void
  t: NativeText
}) {
  const announced = new Set<string>()
  /** A note that nobody keeps loses its click. */
  const notes = new Set<Note>()

  return async ({ status, adding, clouds = [] }: CloudAccountState): Promise<void> => {
    if (status !== 'connected' || !adding || adding.done) return
    const cloud = clouds.find(({ id }) => id === adding.cloudId)
    if (!cloud || !isThere(cloud) || announced.has(cloud.id)) return
    announced.add(cloud.id)
    if (sheetInFront()) return
    const title = t('native.cloud.ready.quotedTitle', { name: cloud.name })
    const note = await desk.note({ title, body: t('native.cloud.ready.open') })
    if (!note) return
    notes.add(note)
    note.on('closed', () => notes.delete(note))
    note.on('click', () => {
      notes.delete(note)
      open(cloud.id)
    })
    shown()
  }
}
