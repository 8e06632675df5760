import { readFileSync } from 'node:fs'

export type NativeText = (key: string, params?: Readonly<Record<string, string | number>>) => string

const english: Record<string, string> = JSON.parse(
  readFileSync(new URL('../../src/locales/en.json', import.meta.url), 'utf8'),
)

/** The desktop's own texts in English: `{name}` in a text is replaced by that parameter. */
export const englishText: { readonly t: NativeText } = {
  t: (key, params = {}) => (english[key] ?? key).replace(/\{(\w+)\}/g, (whole, name) => String(params[name] ?? whole)),
}
