import { randomBytes } from 'node:crypto'
import * as v from 'valibot'
import { lenient, withoutMissing } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { parseUpdatesConsent, type UpdatesConsentRecord } from '../updates/consent-record.ts'
import { readNotices, withNotice } from './notices.ts'
import { DEFAULT_TALK_KEY, TALK_KEYS, type TalkKey } from './talk-key.ts'

const id = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{22,64}$/))
const day = v.pipe(v.string(), v.regex(/^\d{4}-\d{2}-\d{2}$/))
/** A language code as pages pick it; empty to follow the system. */
export const languageForm = v.pipe(v.string(), v.maxLength(24), v.regex(/^([A-Za-z]{2,3}(-[A-Za-z0-9]{2,8}){0,2})?$/))
const chatId = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{1,128}$/))
const chat = v.object({ botId: chatId, threadId: chatId })
const talkKey = v.picklist(TALK_KEYS)

const choices = v.object({
  analytics: lenient(v.boolean()),
  analyticsId: lenient(id),
  checkinId: lenient(id),
  activeDay: lenient(day),
  language: lenient(languageForm),
  installId: lenient(id),
  talkShortcut: lenient(v.boolean()),
  talkKey: lenient(talkKey),
  railHidden: lenient(v.boolean()),
  placesBeside: lenient(v.boolean()),
  windowFrame: lenient(v.boolean()),
  autoUpdates: lenient(v.boolean()),
})
interface Preferences extends Partial<v.InferOutput<typeof choices>> {
  readonly seen: readonly string[]
  readonly updatesConsent?: UpdatesConsentRecord | undefined
  readonly quickAsks?: Readonly<Record<string, QuickAsksChat>> | undefined
}
type QuickAsksChat = v.InferOutput<typeof chat>

export type DesktopPrefs = ReturnType<typeof createDesktopPrefs>

/**
 * What the person chose for this computer, whatever page the window shows. Read once, written whole at each change; a
 * choice that can't be written holds for the rest of the launch. No operation fails.
 */
export function createDesktopPrefs({ read, write }: JsonFile) {
  let held: Preferences | undefined

  const now = (): Preferences => {
    held ??= readDocument(read)
    return held
  }
  const change = (fields: Partial<Preferences>) => {
    held = withoutMissing({ ...now(), ...fields })
    try {
      write(held)
    } catch {
      // The file still holds the last whole record, and memory the new one.
    }
  }
  const ownId = (field: 'analyticsId' | 'checkinId' | 'installId') => {
    const known = now()[field]
    if (known) return known
    const made = randomBytes(24).toString('base64url')
    change({ [field]: made })
    return made
  }
  /** A switch that only one exact value moves away from its default. */
  const switchOf = (field: 'railHidden' | 'placesBeside' | 'windowFrame' | 'autoUpdates', usual: boolean) => ({
    read: () => now()[field] ?? usual,
    set(value: unknown) {
      const next = value === !usual ? !usual : usual
      if (next !== (now()[field] ?? usual)) change({ [field]: next })
    },
  })
  const railHidden = switchOf('railHidden', false)
  const placesBeside = switchOf('placesBeside', false)
  const windowFrame = switchOf('windowFrame', true)
  const autoUpdates = switchOf('autoUpdates', true)

  return {
    seen: () => [...now().seen],
    markSeen(notice: unknown) {
      const seen = withNotice(now().seen, notice)
      if (seen !== now().seen) change({ seen })
    },

    analytics: () => now().analytics ?? null,
    setAnalytics(enabled: unknown) {
      change(enabled === true ? { analytics: true } : { analytics: false, analyticsId: undefined })
    },
    analyticsId: () => (now().analytics === false ? null : ownId('analyticsId')),

    checkinId: () => ownId('checkinId'),
    forgetCheckin() {
      if (now().checkinId || now().activeDay) change({ checkinId: undefined, activeDay: undefined })
    },
    activeDay: () => now().activeDay ?? null,
    setActiveDay(value: unknown) {
      if (v.is(day, value) && value !== now().activeDay) change({ activeDay: value })
    },

    language: () => now().language ?? null,
    setLanguage(value: unknown) {
      if (!v.is(languageForm, value)) return false
      if (value !== now().language) change({ language: value })
      return true
    },

    installId: () => ownId('installId'),
    updatesConsent: (): UpdatesConsentRecord | null => now().updatesConsent ?? null,
    setUpdatesConsent(value: unknown) {
      const updatesConsent = parseUpdatesConsent(value)
      if (!updatesConsent) return false
      change({ updatesConsent })
      return true
    },

    talkShortcut: () => now().talkShortcut ?? true,
    setTalkShortcut: (enabled: unknown) => change({ talkShortcut: enabled === true }),
    talkKey: (): TalkKey => now().talkKey ?? DEFAULT_TALK_KEY,
    setTalkKey(value: unknown) {
      if (!v.is(talkKey, value)) return false
      if (value !== now().talkKey) change({ talkKey: value })
      return true
    },
    /** The chat that quick asks to this server go on in. */
    quickAsksChat(server: string): QuickAsksChat | null {
      const chats = now().quickAsks
      return chats && Object.hasOwn(chats, server) ? { ...(chats[server] as QuickAsksChat) } : null
    },
    setQuickAsksChat(server: unknown, value: unknown) {
      const read = v.safeParse(chat, value)
      if (typeof server !== 'string' || !read.success) return
      change({ quickAsks: { ...now().quickAsks, [server]: read.output } })
    },

    railHidden: railHidden.read,
    setRailHidden: railHidden.set,
    /** Whether the person's places stand beside the window's page at all times. */
    placesBeside: placesBeside.read,
    setPlacesBeside: placesBeside.set,
    windowFrame: windowFrame.read,
    setWindowFrame: windowFrame.set,
    autoUpdates: autoUpdates.read,
    setAutoUpdates: autoUpdates.set,
  }
}

function readDocument(read: () => unknown): Preferences {
  try {
    const stored = asRecord(read())
    const chosen = v.parse(choices, stored)
    return withoutMissing({
      ...chosen,
      analyticsId: chosen.analytics === false ? undefined : chosen.analyticsId,
      seen: readNotices(stored.seen),
      updatesConsent: parseUpdatesConsent(stored.updatesConsent) ?? undefined,
      quickAsks: readChats(stored.quickAsks),
    })
  } catch {
    return { seen: [] } // Missing, unreadable or no JSON: all defaults.
  }
}

function readChats(value: unknown): Record<string, QuickAsksChat> | undefined {
  const chats = Object.entries(asRecord(value)).flatMap(([server, stored]) => {
    const read = v.safeParse(chat, stored)
    return read.success ? [[server, read.output] as const] : []
  })
  return chats.length > 0 ? Object.fromEntries(chats) : undefined
}

const asRecord = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {}

/** Missing fields are left out of the written document. */
