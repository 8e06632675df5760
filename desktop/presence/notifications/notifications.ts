import * as v from 'valibot'
import type { Desk, Note } from '../../../platform/desk.ts'
import type { Page } from '../../../platform/pages.ts'
import type { Picture } from '../../../platform/pictures.ts'
import type { Clock } from '../../ground/clock.ts'
import { cleaner } from '../../ground/forms.ts'
import type { BannerClicks, BannerPlace } from './banner-clicks.ts'
import type { NotesState, SystemAnswers } from './system-answers.ts'

const TEST_MS = 8_000
const LONGEST_TEXT = 1_024
const LONGEST_DETAIL = 300

const anyText = v.optional(v.fallback(v.string(), ''), '')
const text = v.pipe(
  anyText,
  v.transform((given) => given.slice(0, LONGEST_TEXT)),
)
const words = {
  title: v.pipe(text, v.nonEmpty()),
  body: text,
  silent: v.optional(v.fallback(v.boolean(), false), false),
}
const id = v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/))
const readWords = cleaner(v.object(words))
const readBanner = cleaner(v.object({ ...words, tag: text, picture: anyText, botId: id, threadId: id }))

/** Where the system has settings for an app's notes. */
const SETTINGS: { readonly [Platform in NodeJS.Platform]?: string } = {
  darwin: 'x-apple.systempreferences:com.apple.Notifications-Settings.extension?id=com.marlzelk.app',
  win32: 'ms-settings:notifications',
}

/** The window's page, and the place that it showed as it asked. */
export interface Asker {
  readonly page: Page
  readonly place: BannerPlace
  readonly origin: string
}

interface NotesStatus {
  readonly state: NotesState
  /** Whether the system's settings for them can be opened. */
  readonly settings: boolean
}
type Tested = { readonly tested: 'shown' | 'unknown' } | { readonly tested: 'failed'; readonly detail: string }

/** The key of the banner with which the person tries notes out. Those of bots begin with their place. */
const TRIAL = ''

/** What the bots have to say, as banners of the desktop's own. Each leads back to its conversation, wherever that is. */
export function createNotifications({
  desk,
  answers,
  clicks,
  reveal,
  pictureOf,
  platform,
  clock,
}: {
  desk: Pick<Desk, 'note' | 'showsNotes' | 'openLink'>
  answers: SystemAnswers
  clicks: BannerClicks
  reveal: () => void
  pictureOf: (address: string, origin: string) => Promise<Picture | undefined>
  platform: NodeJS.Platform
  clock: Clock
}) {
  /** Those that can still be clicked: some systems forget the click of a note that nobody holds. */
  const held = new Map<string, Note>()
  const settings = SETTINGS[platform]

  const status = async (): Promise<NotesStatus> => ({ state: await answers.state(), settings: settings !== undefined })

  return {
    status,

    /** False only where nothing is shown: the page then does it by itself. */
    async show({ page, place, origin }: Asker, given: unknown): Promise<boolean> {
      const banner = readBanner(given)
      if (!banner || !(await desk.showsNotes()) || !page.countNote()) return false
      const { title, body, silent, tag, botId, threadId } = banner
      const picture = await pictureOf(banner.picture, origin)
      const note = await desk.note({ title, body, silent, ...(picture && { picture }) })
      if (!note) return false

      const key = `${place.id} ${tag || threadId}`
      const earlier = held.get(key)
      held.set(key, note)
      earlier?.close()
      const letGo = () => {
        if (held.get(key) === note) held.delete(key)
      }
      note.on('closed', letGo)
      note.on('failed', letGo)
      note.on('click', () => {
        letGo()
        clicks.clicked(place, { botId, threadId })
      })
      answers.watch(note)
      return true
    },

    /** Shows one to try them out, and tells what the system did with it. */
    async test({ page }: Asker, given: unknown): Promise<NotesStatus & Partial<Tested>> {
      const trial = readWords(given)
      const note = trial && (await desk.showsNotes()) && page.countNote() && (await desk.note(trial))
      if (!note) return status()
      held.set(TRIAL, note)
      note.on('click', reveal)
      answers.watch(note)
      const tested = await new Promise<Tested>((settle) => {
        note.on('shown', () => settle({ tested: 'shown' }))
        note.on('failed', ({ reason }) => settle({ tested: 'failed', detail: reason.slice(0, LONGEST_DETAIL) }))
        clock.after(TEST_MS, () => settle({ tested: 'unknown' }))
      })
      return { ...(await status()), ...tested }
    },

    openSettings(): boolean {
      if (!settings) return false
      desk.openLink(settings).catch(() => {})
      return true
    },
  }
}
export type Notifications = ReturnType<typeof createNotifications>
