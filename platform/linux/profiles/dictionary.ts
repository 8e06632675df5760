import { execFile } from 'node:child_process'
import { existsSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'

/** Milliseconds until the start is surely over, which the work would hold up by half a second of a processor. */
const startOver = 30_000

/** What the engine calls a language and its file, in which it wants a version of its own. */
const known: readonly (readonly [language: string, file: string])[] = [
  ['en-US', 'en-US-10-2'],
  ['en-GB', 'en-GB-10-2'],
  ['en-AU', 'en-AU-10-2'],
  ['en-CA', 'en-CA-10-2'],
  ['pt-BR', 'pt-BR-3-0'],
  ['de', 'de-DE-3-0'],
  ['es', 'es-ES-3-0'],
  ['fa', 'fa-IR-9-0'],
  ['fr', 'fr-FR-3-0'],
  ['hi', 'hi-IN-3-0'],
  ['id', 'id-ID-3-0'],
  ['it', 'it-IT-3-0'],
  ['ko', 'ko-3-0'],
  ['pl', 'pl-PL-3-0'],
  ['ru', 'ru-RU-3-0'],
  ['tr', 'tr-TR-4-0'],
  ['uk', 'uk-UA-5-0'],
  ['vi', 'vi-VN-3-0'],
]

/**
 * The languages that the engine can check the person's spelling in. It would fetch its dictionaries from its maker, so it
 * gets the system's: made ready some time after the first start, and used from the next one on.
 */
export function spellingLanguages({
  folder,
  locale,
  source = '/usr/share/hunspell',
  after = startOver,
  log,
}: {
  /** The engine's own. */
  folder: string
  locale: string
  /** Where the system's dictionaries lie. */
  source?: string
  /** Milliseconds until they are made ready. */
  after?: number
  log: (line: string) => void
}): string[] {
  const own = locale.split('-')[0] ?? ''
  const [language, name] =
    known.find(([one]) => one === locale) ?? known.find(([one]) => one.split('-')[0] === own) ?? []
  if (!language || !name) return []
  const file = join(folder, 'Dictionaries', `${name}.bdic`)
  if (existsSync(file)) return [language]
  const words = join(source, `${name.replace(/(-\d+){2}$/, '').replace('-', '_')}.dic`)
  const begin = () => convert(words, file).catch((error) => log(`no spelling is checked: ${error.message}`))
  if (existsSync(words)) setTimeout(begin, after).unref()
  return []
}

async function convert(words: string, file: string) {
  mkdirSync(join(file, '..'), { recursive: true, mode: 0o700 })
  const draft = `${file}.new`
  await promisify(execFile)('convert-bdic', [words, draft])
  renameSync(draft, file)
}
