import { join } from 'node:path'
import type { Sender } from '../../platform/hub.ts'
import { type SkinId, skinIsLight } from '../app/main-window/skins.ts'
import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf, runSteps } from '../ground/steps.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import { type Guard, localOnly } from '../pages/senders/local-origin.ts'
import { createCalls } from '../talk/calls.ts'
import { TALK_SHORTCUT_UNAVAILABLE } from '../talk/talk-keys.ts'
import type { Everywhere } from './everywhere.ts'
import type { openTalk } from './open-talk.ts'

/** Whose recognisers there are. Elsewhere, pages hear at once that there is none. */
const SYSTEMS: Readonly<Partial<Record<NodeJS.Platform, 'macos' | 'windows'>>> = { darwin: 'macos', win32: 'windows' }

/** Pages dictate by the system's own recogniser, and a key calls the person's bot from any app where the system has that. */
export function wireTalk(
  needs: Everywhere & {
    /** Brings the app forward. */
    readonly reveal: () => void
    /** The same, on the chat that a link names. */
    readonly openChat: (link: string) => unknown
  },
) {
  const { shell, env, launch, senders, log } = needs
  const { hub, windows } = shell
  /** A folder that stands in for a Mac's key and recogniser. */
  const standIn = env.KIV_TALK_STAND_IN
  const system = standIn ? 'macos' : SYSTEMS[process.platform]
  const calls = createCalls()
  const speech = onFirstUse(async () => {
    if (!system) throw new Error('there is no recogniser here')
    const { openSpeech } = await import('./open-speech.ts')
    return openSpeech({ shell, env, system, standIn })
  })
  let talk: ReturnType<typeof openTalk> | undefined
  let theme: 'light' | 'dark' | undefined

  /** A page ends only what its own window began. */
  async function forWindow({ page }: Sender, run: 'stop' | 'finish') {
    const [window, opened] = [windows.holding(page), await speech.opening()]
    if (window) opened?.[run](window)
  }
  const channels: readonly (readonly [string, Guard, (from: Sender, given?: unknown) => unknown])[] = [
    [
      'speech:start',
      senders.thisComputerOnly,
      async ({ page }, options) => {
        const window = windows.holding(page)
        if (!window) return
        if (system) (await speech.open()).start(window, options)
        else window.page.send('speech:end', { code: 2, reason: 'unsupported-platform' })
      },
    ],
    ['speech:stop', senders.thisComputerOnly, (from) => forWindow(from, 'stop')],
    ['speech:finish', senders.thisComputerOnly, (from) => forWindow(from, 'finish')],
    ['talk-shortcut:state', localOnly, () => talk?.shortcut.state() ?? TALK_SHORTCUT_UNAVAILABLE],
    [
      'talk-shortcut:set',
      localOnly,
      (_, change) => {
        const { enabled, key } = Object(change) as Record<string, unknown>
        const wanted = {
          ...(typeof enabled === 'boolean' && { enabled }),
          ...(typeof key === 'string' && { key }),
        }
        return talk?.shortcut.set(wanted) ?? TALK_SHORTCUT_UNAVAILABLE
      },
    ],
    ['call:active', senders.localOrHome, ({ page }, isActive) => calls.set(page, isActive === true)],
  ]
  answerRows(
    hub,
    channels.map(([channel, guard, answer]) => ({ channel, guard, answer })),
  )

  return {
    /** Only macOS tells when the keys are let go, so that only there a key calls talk. */
    async start() {
      if (system !== 'macos') return
      try {
        const [{ openTalk }, opened] = await Promise.all([import('./open-talk.ts'), speech.open()])
        if (launch.quitting) return
        const inUse = () => calls.active() || opened.busy()
        talk = openTalk({
          ...needs,
          speech: opened,
          standIn: standIn && join(standIn, 'key'),
          voiceInUse: inUse,
          theme,
        })
      } catch (error) {
        log(`talk shortcut unavailable: ${reasonOf(error)}`)
      }
    },
    homeChanged: () => talk?.shortcut.refresh(),
    /** A page wears this skin. */
    wear(skin: SkinId) {
      theme = skinIsLight(skin) ? 'light' : 'dark'
      talk?.panel.setTheme(theme)
    },
    relabel: () => talk?.panel.relabel(),
    /** The person speaks, or waits for the answer. */
    busy: () => talk?.session.busy() === true,
    close() {
      runSteps(
        [
          { name: 'talk close failed', run: () => talk?.session.leave() },
          { name: 'talk close failed', run: () => talk?.shortcut.close() },
        ],
        log,
      )
    },
    /** Until the helper has ended, its folder is in use. */
    stop: { name: 'speech', run: async () => (await speech.opening())?.close(), limitMs: 1_000 },
  }
}
