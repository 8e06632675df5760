import { DEFAULT_TALK_KEY, TALK_KEYS, type TalkKey } from '../app/preferences/talk-key.ts'
import type { ReleaseModifier } from './speech/speech.ts'

/** The key combinations that call talk. Listening ends once any of the keys in `held` is let go. */
export const talkKeys: Readonly<
  Record<TalkKey, { readonly accelerator: string; readonly held: readonly ReleaseModifier[]; readonly label: string }>
> = {
  'ctrl-opt-space': { accelerator: 'Control+Alt+Space', held: ['control', 'option'], label: '⌃⌥Space' },
  'ctrl-shift-space': { accelerator: 'Control+Shift+Space', held: ['control', 'shift'], label: '⌃⇧Space' },
  'opt-shift-space': { accelerator: 'Alt+Shift+Space', held: ['option', 'shift'], label: '⌥⇧Space' },
}

/** What Settings show. */
export interface TalkShortcutState {
  /** Whether this computer has such a key at all. */
  readonly available: boolean
  readonly enabled: boolean
  readonly key: TalkKey
  readonly keys: readonly { readonly id: TalkKey; readonly label: string }[]
  /** Another app has the chosen one. */
  readonly taken: boolean
}

export const TALK_SHORTCUT_UNAVAILABLE: TalkShortcutState = {
  available: false,
  enabled: false,
  key: DEFAULT_TALK_KEY,
  keys: TALK_KEYS.map((id) => ({ id, label: talkKeys[id].label })),
  taken: false,
}
