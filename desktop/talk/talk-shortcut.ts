import type { Desk } from '../../platform/desk.ts'
import type { Off } from '../../platform/events.ts'
import type { DesktopPrefs } from '../app/preferences/desktop-prefs.ts'
import { TALK_SHORTCUT_UNAVAILABLE, type TalkShortcutState, talkKeys } from './talk-keys.ts'

/** Has the chosen key call talk from any app, while that is on and can be had here. */
export function createTalkShortcut({
  claimShortcut,
  preferences,
  available,
  onPress,
}: {
  claimShortcut: Desk['claimShortcut']
  preferences: Pick<DesktopPrefs, 'talkShortcut' | 'setTalkShortcut' | 'talkKey' | 'setTalkKey'>
  /** Whether the key is offered now. */
  available: () => boolean
  onPress: () => void
}) {
  let claimed: Off | false | undefined
  let wasOffered = false
  claim()

  const state = (): TalkShortcutState => ({
    ...TALK_SHORTCUT_UNAVAILABLE,
    available: available(),
    enabled: preferences.talkShortcut(),
    key: preferences.talkKey(),
    taken: claimed === false,
  })

  return {
    state,
    /** Another app may have let go of the key meanwhile, so that also no change at all claims it anew. */
    set({ enabled, key }: { readonly enabled?: boolean; readonly key?: string }): TalkShortcutState {
      if (!available()) return state()
      if (enabled !== undefined) preferences.setTalkShortcut(enabled)
      if (key !== undefined) preferences.setTalkKey(key)
      claim()
      return state()
    },
    /** Whether the key is offered may have changed. */
    refresh() {
      if (available() !== wasOffered) claim()
    },
    /** The keys that the person holds while they speak. */
    held: () => [...talkKeys[preferences.talkKey()].held],
    close: letGo,
  }

  function claim() {
    letGo()
    wasOffered = available()
    if (!wasOffered || !preferences.talkShortcut()) return
    claimed = claimShortcut(talkKeys[preferences.talkKey()].accelerator, onPress)
  }

  function letGo() {
    if (claimed) claimed()
    claimed = undefined
  }
}
