import { createLanguagePacks, type LanguagePacks, LOCALES_DIR } from './language-packs.ts'

/** The text of a key, with each `{name}` in it replaced by that parameter. Never fails: an unknown key reads as itself. */
export type NativeText = (key: string, params?: Readonly<Record<string, string | number>>) => string

export type NativeWords = ReturnType<typeof createNativeText>

const shippedPacks = createLanguagePacks(LOCALES_DIR)

/** The desktop's own texts in one language, which can change at any time: ask anew for each drawing. */
export function createNativeText({
  packs = shippedPacks,
  saved,
  system = () => '',
}: {
  packs?: LanguagePacks
  /** The person's pick; empty or none to follow the page and the system. */
  saved?: string | null
  /** The system's language tag; empty while it isn't known. */
  system?: () => string
} = {}) {
  let picked = packs.resolve(saved)
  let shown: string | undefined

  const systemTag = () => {
    try {
      return system()
    } catch {
      return ''
    }
  }
  const language = () => picked ?? shown ?? packs.resolve(systemTag()) ?? 'en'
  const changesLanguage = (change: () => void) => {
    const before = language()
    change()
    return language() !== before
  }
  const t: NativeText = (key, params) => {
    const text = packs.text(language(), key) ?? packs.text('en', key) ?? key
    return params ? fill(text, params) : text
  }
  /** For dates, lists and pages. The system's own tag knows the region, if it is the same language. */
  const intlTag = () => {
    const own = systemTag()
    const code = language()
    return (packs.resolve(own) === code && canonicalTag(own)) || canonicalTag(code) || code
  }

  return {
    t,
    /** The code of the pack in use. */
    language,
    intlTag,
    /** Takes the person's pick; what names no pack clears it. Answers whether the words changed. */
    set: (code: unknown) =>
      changesLanguage(() => {
        picked = packs.resolve(code)
      }),
    /** Takes the language that the main window's page shows, which counts while nothing is picked. */
    follow: (code: unknown) =>
      changesLanguage(() => {
        shown = packs.resolve(code)
      }),
    /** "Ana, Bo and Cy". */
    listFormat: (names: readonly string[]) =>
      language() === 'en' ? englishList(names) : new Intl.ListFormat(intlTag()).format(names),
  }
}

/** Always English: for components that are given no other words, and to know the server's English sentences by. */
export const englishText = createNativeText({ saved: 'en' })

const fill = (text: string, params: Readonly<Record<string, string | number>>) =>
  text.replace(/\{(\w+)\}/g, (written, name) => (Object.hasOwn(params, name) ? String(params[name]) : written))

function canonicalTag(tag: string): string | undefined {
  try {
    return Intl.getCanonicalLocales(tag)[0]
  } catch {
    return undefined // No well-formed tag.
  }
}

/** The platform's own lists put a comma before "and" in some regions only. */
function englishList(names: readonly string[]): string {
  const others = names.slice(0, -1).join(', ')
  const last = names.at(-1) ?? ''
  return others ? `${others} and ${last}` : last
}
