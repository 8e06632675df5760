import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createLanguagePacks } from './language-packs.ts'
import { createNativeText } from './native-text.ts'

/** A folder of packs in four languages, with what must never be taken for one. */
function folder() {
  const dir = join(mkdtempSync(join(tmpdir(), 'words-')), 'locales')
  mkdirSync(dir)
  const files = {
    en: { 'native.menu.server': 'Server', 'native.hello': 'Hello {name}', 'native.none': '', 'chat.other': 'Other' },
    'pt-br': { 'native.menu.server': 'Servidor', 'place.local': 'Este computador', 'native.hello': 7 },
    de: { 'native.menu.server': 'Server (de)', 'native.none': 'nicht leer', 'teamMove.ask': '{bot} nach {team}?' },
    'zh-tw': { 'native.menu.server': '伺服器' },
    'source-hashes': {},
    '../outside': { 'native.menu.server': 'outside' },
  }
  for (const [name, texts] of Object.entries(files)) writeFileSync(join(dir, `${name}.json`), JSON.stringify(texts))
  writeFileSync(join(dir, 'EN-GB.JSON'), '{}')
  writeFileSync(join(dir, 'fr.json'), '{"native.menu.server": ')
  return dir
}
const words = (options: Omit<Parameters<typeof createNativeText>[0], 'packs'> = {}, dir = folder()) =>
  createNativeText({ packs: createLanguagePacks(dir), ...options })

test('a tag reads the nearest pack, and nothing from a page becomes a path', () => {
  const { resolve } = createLanguagePacks(folder())
  const cases: [unknown, string | undefined][] = [
    ...['pt-br', 'pt', 'pt-PT', ' pt_BR '].map((tag) => [tag, 'pt-br'] as [string, string]),
    ...['zh-hant', 'zh-HK', 'zh-mo', 'zh-Hant-TW', 'zh-tw'].map((tag) => [tag, 'zh-tw'] as [string, string]),
    ['de-AT', 'de'],
    ['en-GB', 'en'],
    ...['xx', '', null, 42, '../en', '../outside', 'source-hashes', 'en/../en', 'EN.JSON', '/etc/passwd'].map(
      (tag) => [tag, undefined] as [unknown, undefined],
    ),
  ]
  for (const [tag, code] of cases) assert.equal(resolve(tag), code, String(tag))
})

test('a text falls back to English, then to its key, and takes the parameters it is given', () => {
  const { t, set } = words({ saved: 'pt-BR' })
  const texts: [string, Record<string, string> | undefined, string][] = [
    ['native.menu.server', undefined, 'Servidor'],
    ['place.local', undefined, 'Este computador'],
    ['native.hello', { name: 'Studio' }, 'Hello Studio'],
    ['native.hello', { toString: '' }, 'Hello {name}'],
    ['native.hello', undefined, 'Hello {name}'],
    ['native.none', undefined, ''],
    ['chat.other', undefined, 'chat.other'],
    ['constructor', undefined, 'constructor'],
  ]
  for (const [key, params, text] of texts) assert.equal(t(key, params), text, key)
  set('de')
  assert.equal(t('teamMove.ask', { bot: 'Atlas', team: 'Acme' }), 'Atlas nach Acme?')
  set('fr') // Its file is broken.
  assert.equal(t('native.menu.server'), 'Server')
})

test('the pick comes before the page on screen, that before the system, and only a change is reported', () => {
  let system = ''
  const own = words({
    system() {
      if (system === 'broken') throw new Error('no locale')
      return system
    },
  })
  const systemIs = (tag: string) => () => {
    system = tag
  }
  const steps: [run: () => unknown, answer: unknown, language: string][] = [
    [() => {}, undefined, 'en'],
    [systemIs('broken'), undefined, 'en'],
    [systemIs('de-DE'), undefined, 'de'],
    [() => own.set('pt-br'), true, 'pt-br'],
    [() => own.set('pt'), false, 'pt-br'],
    [() => own.set(''), true, 'de'],
    [() => own.set('de'), false, 'de'],
    [() => own.set('../en'), false, 'de'],
    [() => own.follow('en'), true, 'en'],
    [() => own.follow('en'), false, 'en'],
    [() => own.follow('xx'), true, 'de'],
    [() => own.set('pt-br'), true, 'pt-br'],
    [() => own.follow('zh-Hant'), false, 'pt-br'],
    [() => own.set(''), true, 'zh-tw'],
  ]
  for (const [index, [run, answer, language]] of steps.entries())
    assert.deepEqual([run(), own.language()], [answer, language], `step ${index}`)
})

test('dates and lists follow the region of the system where it speaks the same language', () => {
  const names = ['Ana', 'Bo', 'Cy']
  const cases: [saved: string, system: string, tag: string, list: string][] = [
    ['pt-br', 'en-US', 'pt-BR', 'Ana, Bo e Cy'],
    ['pt-br', 'pt-PT', 'pt-PT', 'Ana, Bo e Cy'],
    ['pt-br', 'pt_BR', 'pt-BR', 'Ana, Bo e Cy'],
    ['zh-tw', '', 'zh-TW', 'Ana、Bo和Cy'],
    ['en', 'en-GB', 'en-GB', 'Ana, Bo and Cy'],
    ['en', 'en-US', 'en-US', 'Ana, Bo and Cy'],
    ['en', 'not a tag', 'en', 'Ana, Bo and Cy'],
  ]
  for (const [saved, system, tag, list] of cases) {
    const own = words({ saved, system: () => system })
    assert.deepEqual([own.intlTag(), own.listFormat(names)], [tag, list])
  }
  const { listFormat } = words()
  assert.deepEqual([listFormat(['Ana']), listFormat([])], ['Ana', ''])
})

test('without its folder the desktop still has words', () => {
  const dir = folder()
  rmSync(dir, { recursive: true })
  const own = words({ saved: 'pt-br' }, dir)
  assert.deepEqual([own.language(), own.t('native.menu.server')], ['en', 'native.menu.server'])
})
