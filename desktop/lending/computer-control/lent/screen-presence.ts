import { type Clock, realClock } from '../../../ground/clock.ts'

/** Nobody touched the computer for so long: the person has stepped away. */
const PERSON_AWAY_SECONDS = 30

/** These only look, or steer what the bot has of its own. */
const READING_TOOLS = new Set([
  'list_apps',
  'list_windows',
  'get_window_state',
  'get_accessibility_tree',
  'get_desktop_state',
  'get_screen_size',
  'get_cursor_position',
  'zoom',
  'get_browser_state',
  'start_session',
  'end_session',
  'get_agent_cursor_state',
  'set_agent_cursor_enabled',
  'set_agent_cursor_motion',
  'move_cursor',
])

/** Whether a call would take the person's mouse, keyboard or front window. */
export function takesForeground(name: unknown, asked: unknown): boolean {
  if (typeof name !== 'string' || READING_TOOLS.has(name)) return false
  // The one opens hidden, the others act inside of a page.
  if (name === 'launch_app' || name.startsWith('browser_')) return false
  if (name === 'bring_to_front' || name === 'drag') return true
  const { delivery_mode: how, scope, pid } = Object(asked)
  // Without a program, it would land on whatever is in front.
  return how === 'foreground' || scope === 'desktop' || !Number.isSafeInteger(pid)
}

export const personActiveText = (name: string) =>
  [
    `The person is using this computer right now, so ${name} was not performed: it would take their mouse, keyboard or front window.`,
    'Do it in the background instead: give the app\'s pid and window_id (from launch_app or list_windows) and act on an element from get_window_state, without delivery_mode "foreground" or scope "desktop".',
    `If it can only be done in the foreground, it has to wait until nobody has touched this computer for ${PERSON_AWAY_SECONDS} seconds.`,
    'The person saying go ahead does not lift this wait, and typing that reply on this computer starts it again.',
    `So tell them plainly why and ask them to leave this computer untouched (no keyboard, mouse or trackpad) for ${PERSON_AWAY_SECONDS} seconds, then observe it again and retry.`,
  ].join(' ')

/** Keeps bots that live elsewhere from taking the mouse out of somebody's hand. */
export function createScreenPresence({
  idleSeconds = () => undefined,
  now = realClock.now,
}: {
  /** Whole seconds since somebody last touched this computer; undefined where the system can't tell. */
  idleSeconds?: () => number | undefined
  now?: Clock['now']
} = {}) {
  /** The end of the last call that may have moved the mouse itself. */
  let acted = Number.NEGATIVE_INFINITY

  return {
    /** Why a call has to wait, in the words for the bot. */
    refusal(name: string, asked: unknown): string | undefined {
      if (!takesForeground(name, asked)) return undefined
      const idle = idleSeconds()
      if (idle === undefined || !Number.isFinite(idle) || idle >= PERSON_AWAY_SECONDS) return undefined
      // The system leaves out the rest of a second.
      const firstTouch = now() - (idle + 1) * 1000
      return firstTouch <= acted ? undefined : personActiveText(name)
    },
    /** A call that reached the screen has ended. What runs in the background touches nothing, and hides nobody who does. */
    acted(name: string, asked: unknown) {
      if (takesForeground(name, asked)) acted = now()
    },
  }
}
