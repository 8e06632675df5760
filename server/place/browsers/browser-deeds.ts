import type { Workspace } from '../../workspace/workspace.ts'
import type { Deed, Done } from '../deeds.ts'
import type { OpenBrowsers } from './open-browsers.ts'

type Run = (browsers: OpenBrowsers, bot: string, ...words: string[]) => Promise<Done>

const LONGEST = 2_000
/** Those that the engine wants by more than their name. */
const KEYS: Readonly<Record<string, { readonly windowsVirtualKeyCode: number; readonly text?: string }>> = {
  Enter: { windowsVirtualKeyCode: 13, text: '\r' },
  Tab: { windowsVirtualKeyCode: 9 },
  Escape: { windowsVirtualKeyCode: 27 },
  Backspace: { windowsVirtualKeyCode: 8 },
  ArrowDown: { windowsVirtualKeyCode: 40 },
  ArrowUp: { windowsVirtualKeyCode: 38 },
}

/** What a bot does with a browser of its own. While the person has that, it only looks. */
export function browserDeeds({
  open,
  attachments,
}: { open: () => Promise<OpenBrowsers> } & Pick<Workspace, 'attachments'>): Deed[] {
  const looks = (told: RegExp, run: Run): Deed => ({
    told,
    does: async ({ bot }, ...words) => run(await open(), bot, ...words),
  })
  const acts = (told: RegExp, run: Run): Deed =>
    looks(told, async (browsers, bot, ...words) =>
      browsers.isHeld(bot)
        ? { says: 'You have the browser now. Hand it back, and I go on.' }
        : run(browsers, bot, ...words),
    )

  return [
    acts(/^browse (\S+)$/i, async (browsers, bot, address = '') => {
      await browsers.browse(bot, addressOf(address))
      return { says: whatShows(browsers, bot) }
    }),
    acts(/^click (\d+) (\d+)$/i, async (browsers, bot, x, y) => {
      const at = { x: Number(x), y: Number(y), button: 'left', clickCount: 1 }
      for (const type of ['mousePressed', 'mouseReleased'])
        await browsers.command(bot, 'Input.dispatchMouseEvent', { type, ...at })
      return { says: `I clicked there. ${whatShows(browsers, bot)}` }
    }),
    acts(/^press (\w+)$/i, async (browsers, bot, key = '') => {
      const event = { key, code: key, ...(KEYS[key] ?? (key.length === 1 && { text: key })) }
      for (const type of ['keyDown', 'keyUp']) await browsers.command(bot, 'Input.dispatchKeyEvent', { type, ...event })
      return { says: `I pressed ${key}. ${whatShows(browsers, bot)}` }
    }),
    acts(/^type (.+)$/i, async (browsers, bot, text) => {
      await browsers.command(bot, 'Input.insertText', { text })
      return { says: 'I typed that.' }
    }),
    acts(/^answer (yes|no)\b ?(.*)$/i, async (browsers, bot, answer, promptText) => {
      await browsers.answer(bot, { accept: answer?.toLowerCase() === 'yes', promptText })
      return { says: 'I answered the page.' }
    }),
    looks(/^look$/i, async (browsers, bot) => {
      const { data } = await browsers.command(bot, 'Page.captureScreenshot')
      const picture = attachments.save(Buffer.from(String(data), 'base64'), 'png')
      return { says: 'This is what I see.', attachments: [picture] }
    }),
    looks(/^protocol (\S+) ?(\{.*\})?$/i, async (browsers, bot, method = '', params = '{}') => {
      const answer = await browsers.command(bot, method, JSON.parse(params))
      return { says: JSON.stringify(answer).slice(0, LONGEST) }
    }),
  ]
}

function whatShows(browsers: OpenBrowsers, bot: string): string {
  const { url = '', title = '' } = browsers.tab(bot) ?? {}
  const { dialog } = browsers.asking(bot) ?? {}
  if (dialog) return `The page asks: “${dialog.message}” Tell me to answer yes or no.`
  return `My browser shows ${title || url}.`
}

/** People leave out how a site is reached. What runs on this computer has no certificate. */
function addressOf(given: string): string {
  if (/^[a-z]+:/i.test(given) && !/^[\w.-]+:\d+/.test(given)) return given
  return `${/^(localhost|127\.|\[::1\])/.test(given) ? 'http' : 'https'}://${given}`
}
