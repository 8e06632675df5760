import { existsSync, statSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { basename, join } from 'node:path'
import type { Clipboard, Desk } from '../desk.ts'
import type { Page } from '../pages.ts'
import type { Picture, Pictures } from '../pictures.ts'
import type { AppWindow, Display } from '../windows.ts'
import { withLive } from './live.ts'
import { createMenus } from './menus.ts'
import { createNotes } from './notes.ts'
import { createQuestions } from './questions.ts'

export type Missing = 'tray' | 'notes' | 'shortcuts' | 'browser'

interface DeskNeeds {
  readonly focused: () => { window: AppWindow; page: Page } | undefined
  readonly quit: () => void
  readonly folder: () => string
  readonly pictures: Pictures
  readonly displays: readonly Display[]
  readonly has: (service: Missing) => boolean
}

export function createDesk({ focused, quit, folder, pictures, displays, has }: DeskNeeds) {
  const questions = createQuestions()
  const menus = createMenus({ focused, quit, hasTray: has('tray'), hasShortcuts: has('shortcuts') })
  const { note, showsNotes, ...notes } = createNotes({ canShow: has('notes') })
  const seen = {
    /** Addresses and paths that were opened outside the app, and paths shown in the file manager. */
    opened: [] as string[],
    revealed: [] as string[],
    /** Where things lay that are in the trash now. */
    trashed: [] as string[],
    badge: 0,
    clipboard: undefined as string | Picture | undefined,
  }

  const clipboard: Clipboard = {
    async formats() {
      if (seen.clipboard === undefined) return []
      return [typeof seen.clipboard === 'string' ? 'text/plain' : 'image/png']
    },
    readText: async () => (typeof seen.clipboard === 'string' ? seen.clipboard : ''),
    async writeText(text) {
      seen.clipboard = text
    },
    async writePicture(picture) {
      seen.clipboard = picture
    },
  }

  const desk: Desk = {
    ...questions.desk,
    ...menus.desk,
    note,
    showsNotes,
    clipboard,
    setTexts() {},
    setBadge(count) {
      seen.badge = count
    },
    async openLink(url) {
      if (!has('browser')) throw new Error('nothing opens links here')
      seen.opened.push(url)
    },
    async openPath(path) {
      if (!existsSync(path)) return 'there is no such file'
      seen.opened.push(path)
      return ''
    },
    reveal: (path) => void seen.revealed.push(path),
    async trash(path, as) {
      const isStill = (file: string) => {
        const now = statSync(file)
        return !as || (now.size === as.size && now.mtimeMs === as.mtimeMs)
      }
      const place = join(folder(), `${seen.trashed.length} ${basename(path)}`)
      if (!isStill(path)) throw new Error(`${path} has changed`)
      await rename(path, place)
      if (!isStill(place) && !existsSync(path)) {
        await rename(place, path)
        throw new Error(`${path} has changed`)
      }
      seen.trashed.push(path)
    },
    screens: async (thumbnail) =>
      displays.map(({ id }, index) => ({
        id: `screen:${id}`,
        name: `Screen ${index + 1}`,
        displayId: id,
        thumbnail: pictures.fromPixels(new Uint8Array(thumbnail.width * thumbnail.height * 4).fill(255), thumbnail),
      })),
  }

  return {
    desk,
    seen: withLive(seen, questions.seen, menus.seen, notes.seen),
    system: notes.system,
    person: { ...questions.person, ...menus.person, ...notes.person },
  }
}
