const named: Record<string, string> = { '&': '&amp;', '"': '&quot;', '<': '&lt;', '>': '&gt;' }

/** Lets a text stand in markup, between tags or in a quoted attribute. */
export const asText = (value: string) => value.replace(/[&"<>]/g, (sign) => named[sign] ?? sign)

/** What tells a page's root element how the language is written. */
export function languageAttributes(lang: string): string {
  const locale = new Intl.Locale(lang)
  return `lang="${locale}" dir="${locale.getTextInfo().direction}"`
}

/** An address that holds the whole document, so that it shows when nothing else answers. */
export const pageAddress = (document: string) => `data:text/html;charset=utf-8,${encodeURIComponent(document)}`
