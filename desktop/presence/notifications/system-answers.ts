import * as v from 'valibot'
import type { Note, NoteFailure } from '../../../platform/desk.ts'
import { cleaner } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'

/** What the system did with a note of the app's. */
type Outcome = 'shown' | 'failed'
/**
 * Whether the system shows the app's notes. macOS asks the person when the first one comes: until it has, that is "unasked",
 * and after one refusal they may still be "asking".
 */
export type NotesState = 'on' | 'blocked' | 'unasked' | 'asking' | 'unsupported'

const form = v.object({ v: v.literal(1), last: v.picklist(['shown', 'failed']) })
const readKept = cleaner(form)

/** Windows says so when the person's settings, for all apps or for this one, keep a note from being shown. */
const REFUSALS_OF_WINDOWS = ['(HRESULT: -2143420143)', '(HRESULT: -2143420140)']

const isRefusal = (platform: NodeJS.Platform, { reason, refused }: NoteFailure) =>
  platform === 'win32' ? REFUSALS_OF_WINDOWS.some((words) => reason.includes(words)) : refused

/** Learns from every note whether the system lets the app's notes through, and remembers it from launch to launch. */
export function createSystemAnswers({
  platform,
  file,
  supported,
  windowsOff,
}: {
  platform: NodeJS.Platform
  file: JsonFile
  supported: () => Promise<boolean>
  /** Whether Windows shows no notes at all. */
  windowsOff: () => Promise<boolean | undefined>
}) {
  let kept: { readonly last: Outcome | undefined } | undefined
  let wasRefused = false

  const last = () => {
    kept ??= { last: readFile() }
    return kept.last
  }

  function readFile(): Outcome | undefined {
    try {
      return readKept(file.read())?.last
    } catch {
      return undefined
    }
  }

  function keep(outcome: Outcome) {
    if (outcome === last()) return
    kept = { last: outcome }
    file.write({ v: 1, last: outcome } satisfies v.InferOutput<typeof form>)
  }

  function failed(failure: NoteFailure) {
    if (!isRefusal(platform, failure)) return
    // The first note may have come before the person answered the system's question.
    const mayBeAsking = platform === 'darwin' && last() === undefined && !wasRefused
    wasRefused = true
    if (!mayBeAsking) keep('failed')
  }

  return {
    watch(note: Note) {
      note.on('shown', () => keep('shown'))
      note.on('failed', failed)
    },
    async state(): Promise<NotesState> {
      if (!(await supported())) return 'unsupported'
      const isOff = platform === 'win32' && (await windowsOff()) === true
      if (isOff || last() === 'failed') return 'blocked'
      if (last() === 'shown' || platform !== 'darwin') return 'on'
      return wasRefused ? 'asking' : 'unasked'
    },
  }
}
export type SystemAnswers = ReturnType<typeof createSystemAnswers>
