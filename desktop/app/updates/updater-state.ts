import { withoutMissing } from '../../ground/forms.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { UpdateCode } from './update-errors.ts'

/** How the app's own update stands, as pages are told. */
export interface UpdaterState {
  readonly status:
    | 'idle'
    | 'checking'
    | 'downloading'
    | 'preparing'
    | 'downloaded'
    | 'installing'
    | 'handed-off'
    | 'error'
  readonly version?: string
  readonly releaseNotes?: string
  readonly percent?: number
  /** In English. Pages have words of their own for its code or key. */
  readonly message?: string
  readonly messageCode?: UpdateCode
  readonly messageKey?: string
  readonly messageParams?: Readonly<Record<string, string>>
  /** False once nothing more can be tried before the app starts again. */
  readonly retryable?: boolean
  /** What installs it, for the person to run, and whether a terminal has opened for that. */
  readonly command?: string
  readonly terminalOpened?: boolean
  /** "handoff": the person installs it in a terminal. */
  readonly installMode?: 'restart' | 'handoff'
}

/** Changes of some fields. One that is undefined is cleared. */
export type UpdaterPatch = { readonly [Field in keyof UpdaterState]?: UpdaterState[Field] | undefined }

/** A new message, or none, never keeps the code or key of the one before. */
export function patched(state: UpdaterState, patch: UpdaterPatch): UpdaterState {
  const ofMessage = 'message' in patch && { messageCode: undefined, messageKey: undefined, messageParams: undefined }
  return withoutMissing({ ...state, ...ofMessage, ...patch }) as UpdaterState
}

/** A text of the desktop's as a message: pages say it in the person's language. */
export const updateWords = (key: string, params?: Readonly<Record<string, string>>) => ({
  message: englishText.t(key, params),
  messageKey: key,
  ...(params && { messageParams: params }),
})
export type UpdateWords = ReturnType<typeof updateWords>
