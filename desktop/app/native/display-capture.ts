import type { Desk, Screen } from '../../../platform/desk.ts'
import type { Hub } from '../../../platform/hub.ts'
import type { Frame } from '../../../platform/pages.ts'
import type { CaptureAnswer, CaptureRequest, Profile } from '../../../platform/profiles.ts'
import type { Windows } from '../../../platform/windows.ts'
import { type Clock, realClock } from '../../ground/clock.ts'
import { linuxSession } from '../../ground/linux-session.ts'
import { getLocalOrigin, localOnlySync } from '../../pages/senders/local-origin.ts'

const INTENT_MS = 5_000
const noThumbnail = { width: 0, height: 0 }

/**
 * Lets this computer's own pages see a screen, for a preview of it, or hear what the computer plays, for a meeting.
 * Either must be announced from the same frame just before, and each announcement lets one request through.
 */
export function installDisplayCapture({
  hub,
  desk,
  windows,
  platform = process.platform,
  env = process.env,
  clock = realClock,
}: {
  hub: Hub
  desk: Pick<Desk, 'screens'>
  windows: Pick<Windows, 'displays'>
  platform?: NodeJS.Platform
  env?: NodeJS.ProcessEnv
  clock?: Clock
}) {
  const preview = createIntents({ audio: false, clock })
  const meeting = createIntents({ audio: true, clock })
  const channels = [
    ['screen:preview-intent', preview],
    ['meeting:audio-intent', meeting],
  ] as const
  for (const [channel, intents] of channels)
    hub.answerNow(
      channel,
      localOnlySync(channel, ({ frame }) => intents.begin(frame)),
    )
  let previews = 0

  return {
    /** How many requests for a preview there were. */
    previews: () => previews,
    /** Answers the requests of a session's pages. */
    watch(profile: Profile) {
      profile.setDisplayCapture(async (request) => {
        if (meeting.take(request)) return sound()
        previews += 1
        const host = platform === 'darwin' ? 'darwin' : linuxSession(platform, env)
        const announced = preview.take(request)
        return announced && host !== 'unknown' && host !== 'headless' ? picture(host) : undefined
      })
    },
  }

  /** The computer's sound comes only together with a screen; the page drops the picture. */
  async function sound(): Promise<CaptureAnswer | undefined> {
    const first = (await screens('meeting-audio'))?.[0]
    return first && { screen: first.id, sound: true }
  }

  async function picture(host: string): Promise<CaptureAnswer | undefined> {
    const found = await screens('screen-preview')
    if (!found) return undefined
    const screen = pick(found, host)
    if (screen) return { screen: screen.id }
    console.error(`[screen-preview] rejected ${host} source set (${found.length} candidates)`)
    return undefined
  }

  async function screens(purpose: string): Promise<Screen[] | undefined> {
    try {
      return await desk.screens(noThumbnail)
    } catch (error) {
      console.error(`[${purpose}] source discovery failed:`, error)
      return undefined
    }
  }

  /** Under Wayland the person picks in the system's own question. Elsewhere none of several is guessed. */
  function pick(found: readonly Screen[], host: string): Screen | undefined {
    if (host === 'darwin') return found[0]
    const primary = host === 'x11' ? windows.displays()[0]?.id : undefined
    const own = primary === undefined ? undefined : found.find(({ displayId }) => displayId === primary)
    return own ?? (found.length === 1 ? found[0] : undefined)
  }
}

/** What frames announced, each good for one request soon after. */
function createIntents({ audio, clock }: { audio: boolean; clock: Clock }) {
  const expiries = new Map<string, number>()

  return {
    begin(frame: Frame | undefined): boolean {
      const now = clock.now()
      for (const [id, expiry] of expiries) if (expiry < now) expiries.delete(id)
      if (frame) expiries.set(frame.id, now + INTENT_MS)
      return frame !== undefined
    },
    /** Uses up the frame's announcement, whatever comes of it. */
    take({ frame, origin, gesture, ...wants }: CaptureRequest): boolean {
      const expiry = frame && expiries.get(frame.id)
      if (!frame || expiry === undefined) return false
      expiries.delete(frame.id)
      const own = getLocalOrigin()
      const isOwn = own !== undefined && URL.parse(origin)?.origin === URL.parse(own)?.origin
      return expiry >= clock.now() && gesture && wants.video && wants.audio === audio && isOwn
    },
  }
}
