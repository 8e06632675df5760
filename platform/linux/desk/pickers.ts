import { mkdir, stat } from 'node:fs/promises'
import { basename, dirname, extname, resolve } from 'node:path'
import type { Desk, FolderPick, SavePick } from '../../desk.ts'
import type { DeskTexts } from '../../desk-texts.ts'
import type { Folder } from '../../life.ts'
import type { AppWindow } from '../../windows.ts'
import { isFolder, isWritable, listFolder, mountedVolumes, nearestFolder } from './folders.ts'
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

type Answer = { readonly path: string } | { readonly refused: string }

const named = (text: string, path: string) => text.replace('{name}', () => basename(path) || path)

/** Lets the person find a folder, or a place for a file. The page that shows them only ever gets names. */
export function createPickers({ openSheet, ask, folder, texts }: Needs): Pick<Desk, 'pickFolder' | 'pickSavePath'> {
  return {
    pickFolder(options, over) {
      const accept = async (path: string) =>
        (await isFolder(path)) ? { path } : { refused: named(texts.noFolder, path) }
      return pick({ ...options, button: options.button ?? texts.choose }, over, accept)
    },

    pickSavePath(options, over) {
      return pick({ ...options, button: options.button ?? texts.save }, over, async (path, picker) => {
        const existing = await stat(path).catch(() => undefined)
        if (existing?.isDirectory()) return { refused: named(texts.isFolder, path) }
        if (!(await isFolder(dirname(path)))) return { refused: named(texts.noFolder, dirname(path)) }
        if (!(await isWritable(dirname(path)))) return { refused: named(texts.unwritable, dirname(path)) }
        if (!existing || (await replaces(path, picker))) return { path }
        return { refused: '' }
      })
    },
  }

  async function replaces(path: string, over: AppWindow) {
    const question = { message: named(texts.replaceTitle, path), detail: texts.replaceDetail }
    const buttons = [texts.replace, texts.cancel]
    return (await ask({ kind: 'warning', ...question, buttons, preferred: 1, cancel: 1 }, over)) === 0
  }

  async function pick(
    options: FolderPick & Partial<SavePick>,
    over: AppWindow | undefined,
    accept: (path: string, picker: AppWindow) => Promise<Answer>,
  ): Promise<string | undefined> {
    const places = await findPlaces()
    let here = await nearestFolder(options.startIn ?? folder('home'))
    const saving = options.name !== undefined
    const sheet = openSheet({
      title: options.title,
      style: pickerStyle,
      content: drawPicker(options, places, texts),
      script: readPageScript('picker'),
      over,
      size: { width: 780, height: 540, least: { width: 560, height: 400 } },
    })
    let hidden = false
    let turn = 0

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
        const entries = await listFolder(
          path,
          (entry) => (saving || entry.folder) && (hidden || !entry.name.startsWith('.')),
        )
        if (mine !== turn || !sheet.window.alive()) return
        here = path
        const place = places.findIndex((known) => known.path === path)
        sheet.send('folder', { path, place, top: path === dirname(path), entries, chosen })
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

    const picked = Promise.withResolvers<string | undefined>()
    async function finish(text: string) {
      const answer = await accept(typed(text), sheet.window)
      if ('path' in answer) picked.resolve(answer.path)
      else note(answer.refused)
    }

    const hear = (channel: string, run: (value: string) => unknown) =>
      sheet.hear(channel, (value) => run(String(value)))
    hear('ready', () => show(here))
    hear('go', (text) => show(typed(text)))
    hear('up', () => show(dirname(here), basename(here)))
    hear('place', (index) => show(places[Number(index)]?.path ?? here))
    hear('create', create)
    hear('finish', (text) => finish(text).catch(picked.reject))
    hear('hidden', (on) => {
      hidden = on === 'true'
      return show(here)
    })
    sheet.gone.then(() => picked.resolve(undefined), picked.reject)
    return picked.promise.finally(sheet.close)
  }

  async function findPlaces(): Promise<Place[]> {
    const home = folder('home')
    const known = (['desktop', 'documents', 'downloads'] as const).map((name) => ({
      name: texts[name],
      path: folder(name),
      icon: name,
    }))
    const there = await Promise.all(known.map(({ path }) => path !== home && isFolder(path)))
    return [
      { name: texts.home, path: home, icon: 'home' },
      ...known.filter((_, index) => there[index]),
      { name: texts.computer, path: '/', icon: 'drive' },
      ...(await mountedVolumes()).map((volume) => ({ ...volume, icon: 'drive' as const })),
    ]
  }
}

function drawPicker(options: FolderPick & Partial<SavePick>, places: readonly Place[], texts: DeskTexts): Markup {
  const { message, name, filters = [], button } = options
  const ending = name === undefined ? '' : extname(name)
  return html`<main>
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
        <button id="new" class="small">${texts.newFolder}</button>
      </div>
      <form id="making" hidden><input id="made" aria-label="${texts.newFolder}" placeholder="${texts.newFolder}" spellcheck="false" autocomplete="off"><button class="small" type="button" id="create">${texts.create}</button></form>
      <div id="list" role="listbox" tabindex="0" ${name === undefined && html`data-first`} data-empty="${texts.empty}"><div id="rows"></div></div>
    </section>
    <footer>
      <label class="hidden"><input type="checkbox" id="hidden">${texts.hiddenFiles}</label>
      <p id="note" role="status"></p>
      <button id="cancel">${texts.cancel}</button>
      <button id="finish" class="main">${button}</button>
    </footer>
  </main>`
}
