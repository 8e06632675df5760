import { mkdir } from 'node:fs/promises'
import { basename, dirname, extname, resolve } from 'node:path'
import type { Desk, FolderPick, SavePick } from '../../desk.ts'
import type { DeskTexts } from '../../desk-texts.ts'
import type { Folder } from '../../life.ts'
import type { AppWindow } from '../../windows.ts'
import type { FileWish } from '../pages/features/file-choosers.ts'
import { endingsOf } from './file-endings.ts'
import {
  foldersAmong,
  isFile,
  isFolder,
  isThere,
  isWritable,
  listFolder,
  mountedVolumes,
  nearestFolder,
} from './folders.ts'
import { html, type Markup } from './look.ts'
import { pickerStyle, placeIcons, upIcon } from './picker-look.ts'
import { type OpenSheet, readPageScript } from './sheet.ts'

interface Needs {
  readonly openSheet: OpenSheet
  readonly ask: Desk['ask']
  readonly folder: (name: Folder) => string
  readonly texts: DeskTexts
}

interface Place {
  readonly name: string
  readonly path: string
  readonly icon: keyof typeof placeIcons
}

export interface Pickers extends Pick<Desk, 'pickFolder' | 'pickSavePath'> {
  /** Existing files, or one folder with all that is in it. None when cancelled; a signal cancels too. */
  pickFiles(wish: FileWish, over?: AppWindow, signal?: AbortSignal): Promise<readonly string[]>
}

type Answer = { readonly path: string } | { readonly refused: string }

type Picked = FolderPick &
  Partial<SavePick> & {
    readonly files?: FileWish
    readonly endings?: readonly string[]
    readonly signal?: AbortSignal | undefined
  }

const named = (text: string, path: string) => text.replace('{name}', () => basename(path) || path)

/** Lets the person find a folder, or a place for a file. The page that shows them only ever gets names. */
export function createPickers({ openSheet, ask, folder, texts }: Needs): Pickers {
  /** Where the last files came from: the next ones are often there too. */
  let filesFrom: string | undefined

  const existingFolder = async (path: string): Promise<Answer> =>
    (await isFolder(path)) ? { path } : { refused: named(texts.noFolder, path) }

  /** The person may have taken it for a place to save something. */
  const givenFolder = async (path: string, picker: AppWindow): Promise<Answer> => {
    const answer = await existingFolder(path)
    if ('refused' in answer) return answer
    const question = { message: named(texts.readAllTitle, path), detail: texts.readAllDetail }
    const buttons = [texts.allow, texts.cancel]
    const pressed = await ask({ kind: 'question', ...question, buttons, preferred: 1, cancel: 1 }, picker)
    return pressed === 0 ? answer : { refused: '' }
  }

  const existingFile = async (path: string): Promise<Answer> =>
    (await isFile(path)) ? { path } : { refused: named(texts.noFile, path) }

  return {
    async pickFolder(options, over) {
      const picked = await pick({ ...options, button: options.button ?? texts.choose }, over, existingFolder)
      return picked?.[0]
    },

    async pickFiles(files, over, signal) {
      const endings = files.folder ? [] : await endingsOf(files.accept)
      const title = files.folder ? texts.chooseFolder : files.many ? texts.chooseFiles : texts.chooseFile
      const options = { title, button: texts.choose, files, endings, signal, ...(filesFrom && { startIn: filesFrom }) }
      const picked = await pick(options, over, files.folder ? givenFolder : existingFile)
      if (picked?.[0]) filesFrom = dirname(picked[0])
      return picked ?? []
    },

    async pickSavePath(options, over) {
      const picked = await pick({ ...options, button: options.button ?? texts.save }, over, async (path, picker) => {
        if (await isFolder(path)) return { refused: named(texts.isFolder, path) }
        if (!(await isFolder(dirname(path)))) return { refused: named(texts.noFolder, dirname(path)) }
        if (!(await isWritable(dirname(path)))) return { refused: named(texts.unwritable, dirname(path)) }
        if (!(await isThere(path)) || (await replaces(path, picker))) return { path }
        return { refused: '' }
      })
      return picked?.[0]
    },
  }

  async function replaces(path: string, over: AppWindow) {
    const question = { message: named(texts.replaceTitle, path), detail: texts.replaceDetail }
    const buttons = [texts.replace, texts.cancel]
    return (await ask({ kind: 'warning', ...question, buttons, preferred: 1, cancel: 1 }, over)) === 0
  }

  async function pick(
    options: Picked,
    over: AppWindow | undefined,
    accept: (path: string, picker: AppWindow) => Promise<Answer>,
  ): Promise<readonly string[] | undefined> {
    const places = await findPlaces()
    let here = await nearestFolder(options.startIn ?? folder('home'))
    const { files, signal } = options
    const saving = options.name !== undefined
    if (signal?.aborted) return undefined
    const sheet = openSheet({
      title: options.title,
      style: pickerStyle,
      content: drawPicker(options, places, texts),
      script: readPageScript('picker'),
      over,
      size: { width: 780, height: 540, least: { width: 560, height: 400 } },
    })
    let hidden = false
    let endings = options.endings ?? []
    let turn = 0
    const wantsFolders = !saving && files?.folder !== false
    const isWanted = (name: string) =>
      saving ||
      (files?.folder === false && (!endings.length || endings.some((ending) => name.toLowerCase().endsWith(ending))))

    const typed = (text: string) =>
      resolve(
        here,
        text.replace(/^~(?=\/|$)/, () => folder('home')),
      )
    const note = (text: string) => {
      if (sheet.window.alive()) sheet.send('note', text)
    }

    async function show(path: string, chosen = '') {
      turn += 1
      const mine = turn
      try {
        let empty = texts.empty
        const entries = await listFolder(path, ({ name, folder }) => {
          if (!hidden && name.startsWith('.')) return false
          if (wantsFolders && !folder) empty = texts.onlyFiles
          return folder || isWanted(name)
        })
        if (mine !== turn || !sheet.window.alive()) return
        here = path
        const place = places.findIndex((known) => known.path === path)
        sheet.send('folder', { path, place, top: path === dirname(path), entries, empty, chosen })
      } catch {
        note(named((await isFolder(path)) ? texts.unreadable : texts.noFolder, path))
      }
    }

    async function create(name: string) {
      const path = typed(name)
      try {
        await mkdir(path)
        await show(dirname(path), basename(path))
      } catch {
        note(named(texts.uncreated, path))
      }
    }

    const picked = Promise.withResolvers<readonly string[] | undefined>()
    async function finish(names: readonly string[]) {
      const answers = await Promise.all(names.map((name) => accept(typed(name), sheet.window)))
      const refused = answers.find((answer) => 'refused' in answer)
      if (refused) note(refused.refused)
      else picked.resolve(answers.flatMap((answer) => ('path' in answer ? [answer.path] : [])))
    }

    async function go(text: string) {
      const path = typed(text)
      if (files?.folder === false && (await isFile(path))) return finish([path])
      return show(path)
    }

    const hear = (channel: string, run: (value: string) => unknown) =>
      sheet.hear(channel, (value) => run(String(value)))
    hear('ready', () => show(here))
    hear('go', go)
    hear('up', () => show(dirname(here), basename(here)))
    hear('place', (index) => show(places[Number(index)]?.path ?? here))
    hear('create', create)
    sheet.hear('finish', (...names) => void finish(names.map(String)).catch(picked.reject))
    hear('hidden', (on) => {
      hidden = on === 'true'
      return show(here)
    })
    hear('filter', (text) => {
      endings = text ? text.split(' ') : []
      return show(here)
    })
    sheet.gone.then(() => picked.resolve(undefined), picked.reject)
    signal?.addEventListener('abort', sheet.close)
    return picked.promise.finally(() => {
      signal?.removeEventListener('abort', sheet.close)
      sheet.close()
    })
  }

  async function findPlaces(): Promise<Place[]> {
    const home = folder('home')
    const known = (['desktop', 'documents', 'downloads'] as const).map((name) => ({
      name: texts[name],
      path: folder(name),
      icon: name,
    }))
    const there = await foldersAmong(known.map(({ path }) => path))
    return [
      { name: texts.home, path: home, icon: 'home' },
      ...known.filter(({ path }) => path !== home && there.has(path)),
      { name: texts.computer, path: '/', icon: 'drive' },
      ...(await mountedVolumes()).map((volume) => ({ ...volume, icon: 'drive' as const })),
    ]
  }
}

function drawPicker(options: Picked, places: readonly Place[], texts: DeskTexts): Markup {
  const { message, name, filters = [], button, files, endings = [] } = options
  const ending = name === undefined ? '' : extname(name)
  return html`<main role="dialog" aria-label="${options.title}" data-picks="${name !== undefined ? 'name' : files ? kindOf(files) : 'folder'}">
    <nav aria-label="${texts.places}">${places.map(
      (place, index) =>
        html`<button data-place="${index}" title="${place.path}">${placeIcons[place.icon]}<span>${place.name}</span></button>`,
    )}</nav>
    <section>
      ${message && html`<p class="message">${message}</p>`}
      ${
        name !== undefined &&
        html`<label class="name"><span>${texts.name}</span><span class="field"><input id="name" value="${name.slice(0, name.length - ending.length)}" spellcheck="false" autocomplete="off" data-first><button id="ending" tabindex="-1" data-ending="${ending}"></button></span>
          ${filters.length > 0 && html`<select id="filter">${filters.map((filter) => html`<option value="${filter.extensions.join(' ')}">${filter.name}</option>`)}</select>`}</label>`
      }
      <div class="path">
        <button id="up" class="small" title="${texts.up}" aria-label="${texts.up}">${upIcon}</button>
        <input id="path" aria-label="${texts.path}" spellcheck="false" autocomplete="off">
        ${!files && html`<button id="new" class="small">${texts.newFolder}</button>`}
      </div>
      <form id="making" hidden><input id="made" aria-label="${texts.newFolder}" placeholder="${texts.newFolder}" spellcheck="false" autocomplete="off"><button class="small" type="button" id="create">${texts.create}</button></form>
      <div id="list" role="listbox" aria-label="${options.title}" aria-multiselectable="${String(files?.many === true)}" tabindex="0" ${name === undefined && html`data-first`}><div id="rows"></div></div>
    </section>
    <footer>
      <label class="hidden"><input type="checkbox" id="hidden">${texts.hiddenFiles}</label>
      ${
        endings.length > 0 &&
        html`<select id="endings" aria-label="${texts.fileKinds}"><option value="${endings.join(' ')}">${kindsOf(endings)}</option><option value="">${texts.allFiles}</option></select>`
      }
      <p id="note" role="status"></p>
      <button id="cancel">${texts.cancel}</button>
      <button id="finish" class="main">${button}</button>
    </footer>
  </main>`
}

const kindOf = ({ folder, many }: FileWish) => (folder ? 'content' : many ? 'files' : 'file')

/** Such as "PNG, JPG, CSV…". */
function kindsOf(endings: readonly string[]): string {
  const shown = endings.slice(0, 4).map((ending) => ending.slice(1).toUpperCase())
  return shown.join(', ') + (endings.length > shown.length ? '…' : '')
}
