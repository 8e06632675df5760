import type { TalkTrouble } from './talk-server.ts'

/** How an ask stands. The box has a label for each, but for "error". */
export type TalkState = 'listening' | 'sending' | 'thinking' | 'reply' | 'needs-you' | 'still-working' | 'error'

/** What the box is to show: what was heard or answered, or a notice in the person's language. */
export type TalkView =
  | { readonly state: Exclude<TalkState, 'error'>; readonly text: string }
  | { readonly state: 'error'; readonly notice: string }

/** What ended a session of speech that the person can do something about. Whatever else did, the words that were heard count. */
export const SPEECH_PROBLEMS: Readonly<Record<string, string>> = {
  'speech-not-authorized': 'native.talk.permissions',
  'dictation-disabled': 'native.talk.dictationOff',
  'mic-failed': 'native.talk.unavailable',
  'recognizer-unavailable': 'native.talk.unavailable',
  'helper-build-failed': 'native.talk.unavailable',
  'helper-start-failed': 'native.talk.unavailable',
  'unsupported-platform': 'native.talk.unavailable',
}

export const SERVER_PROBLEMS: Readonly<Partial<Record<TalkTrouble, string>>> = {
  'server-down': 'native.talk.openZelk',
  starting: 'native.talk.starting',
  'no-zelk': 'native.talk.setUpFirst',
  moved: 'native.talk.movedToCloud',
}

export const TALK_TIMES = {
  /** Long enough to read what a bot says. */
  replyMs: 12_000,
  noticeMs: 4_000,
  /** The pointer is over the box. */
  hoverMs: 500,
  longestListeningMs: 60_000,
  /** From the sending on. After that, the answer is left to the chat. */
  longestAnswerMs: 120_000,
}
