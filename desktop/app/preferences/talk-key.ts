/** The key combinations that can call talk, as they are stored. */
export const TALK_KEYS = ['ctrl-opt-space', 'ctrl-shift-space', 'opt-shift-space'] as const
export type TalkKey = (typeof TALK_KEYS)[number]
export const DEFAULT_TALK_KEY: TalkKey = 'ctrl-opt-space'
