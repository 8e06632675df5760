import * as v from 'valibot'
import { listOf } from '../../../cloud/clouds/forms.ts'
import { cleaner } from '../../../ground/forms.ts'
import { refusedError } from '../outcome.ts'
import type { Pass } from '../pass.ts'

const NOTES_MAX = 100
const overview = v.fallback(v.object({ topics: listOf(v.object({ path: v.string() }), NOTES_MAX) }), { topics: [] })
const readNote = cleaner(v.object({ exists: v.literal(true), text: v.string() }))

/** Gives a bot that is new at the Cloud its notes. From then on each side's bot keeps its own. */
export async function sendMemoryNotes({ source, session }: Pass, bot: string) {
  const route = `/api/bots/${bot}/memory`
  const { topics } = v.parse(overview, await source.json(route))
  const paths = new Set(['MEMORY.md', ...topics.map(({ path }) => path)])
  for (const path of [...paths].slice(0, NOTES_MAX)) {
    const note = readNote(await source.json(`${route}/file?path=${encodeURIComponent(path)}`))
    if (!note?.text.trim()) continue
    const answer = await session.call('PUT', `${route}/file`, { path, text: note.text })
    if (!answer.ok) throw refusedError('refused', answer, 'My Cloud could not save a memory note.')
  }
}
