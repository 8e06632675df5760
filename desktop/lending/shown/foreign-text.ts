/** Stands for a sign that nobody would see, and that could hide, break or turn around what is read beside it. */
const MARK = '\ufffd'
/** But for those that join letters and pictures in many languages. */
const UNSEEN =
  /(?!(?<=(?!\p{ASCII})[\p{L}\p{M}\p{S}])(?:\u200c|\u200d|\ufe0f))[\p{Cc}\p{Cs}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800]/gu

/**
 * A name, path or command of others, such as a folder's, so that it can't pass for the app's own words: one line with all
 * its signs visible. What is too long loses its middle.
 */
export function foreignText(text: string, most = Number.POSITIVE_INFINITY): string {
  const line = text.replace(UNSEEN, MARK).replace(/\s+/g, ' ')
  const signs = [...line]
  if (signs.length <= most) return line
  const half = Math.floor((most - 1) / 2)
  return `${signs.slice(0, half).join('')}…${signs.slice(-half).join('')}`
}
