import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

export const LOCALES_DIR = fileURLToPath(new URL('../../../src/locales', import.meta.url))

/** Languages whose words are those of another pack. */
const LOCALE_ALIASES: ReadonlyMap<string, string> = new Map([
  ['pt', 'pt-br'],
  ['zh-hant', 'zh-tw'],
  ['zh-hk', 'zh-tw'],
  ['zh-mo', 'zh-tw'],
])

const PACK = /^([a-z]{2,3}(?:-[a-z0-9]{2,8})*)\.json$/
/** Lies among the packs for the translators' tools. */
const NO_PACK = 'source-hashes.json'

const OWN_AREAS = /^(lending|native|teamMove)\./
/** Texts that pages show too, and that must read alike in both. */
const SHARED_WITH_PAGES = new Set([
  'cloudHome.tryAgain',
  'cloudSetup.myCloud',
  'computer.badge.local',
  'computer.windows.start',
  'mcp.turnOn',
  'place.local',
  'rail.remove',
  'rail.thisComputer',
  'rail.thisMac',
  'rail.thisPc',
  'room.aBot',
])

export type LanguagePacks = ReturnType<typeof createLanguagePacks>

/**
 * The language packs of a folder. It is listed once; a pack is read when its first text is asked for, and only the
 * desktop's own texts stay in memory, since the packs hold those of all pages.
 */
export function createLanguagePacks(folder: string) {
  const codes = listCodes(folder)
  const read = new Map<string, ReadonlyMap<string, string>>()

  return {
    /** The pack that a language tag reads. Only a listed code ever names a file, whatever a page sends. */
    resolve: (tag: unknown) => resolveLanguage(tag, codes),
    /** A text as the pack has it. */
    text(code: string, key: string): string | undefined {
      let texts = read.get(code)
      if (!texts) {
        texts = readPack(join(folder, `${code}.json`))
        read.set(code, texts)
      }
      return texts.get(key)
    },
  }
}

/** Finds the pack for a tag such as "pt_PT" or "zh-Hant-TW" by leaving out its last parts one by one. */
function resolveLanguage(tag: unknown, codes: ReadonlySet<string>): string | undefined {
  if (typeof tag !== 'string') return undefined
  let candidate = tag.trim().toLowerCase().replaceAll('_', '-')
  while (candidate) {
    const code = LOCALE_ALIASES.get(candidate) ?? candidate
    if (codes.has(code)) return code
    candidate = candidate.slice(0, Math.max(candidate.lastIndexOf('-'), 0))
  }
  return undefined
}

function listCodes(folder: string): ReadonlySet<string> {
  try {
    const names = readdirSync(folder).filter((name) => name !== NO_PACK)
    return new Set(names.flatMap((name) => PACK.exec(name)?.[1] ?? []))
  } catch {
    return new Set() // English is read by its name all the same.
  }
}

function readPack(file: string): ReadonlyMap<string, string> {
  try {
    const texts = Object.entries<unknown>(JSON.parse(readFileSync(file, 'utf8')))
    return new Map(texts.filter((entry): entry is [string, string] => isHeld(entry[0]) && typeof entry[1] === 'string'))
  } catch {
    return new Map() // Its texts read in English.
  }
}

const isHeld = (key: string) => OWN_AREAS.test(key) || SHARED_WITH_PAGES.has(key)
