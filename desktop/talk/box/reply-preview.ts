const MOST = 400
/** No reply is so long that looking for its marks would take time. */
const MARKS = 4

/** The marks by which bots format what they write, each with what stays of it. */
const marks: readonly (readonly [RegExp, string])[] = [
  // Half a character, where the text was cut.
  [/[\uD800-\uDBFF]$/, ''],
  [/```/g, ' '],
  [/^[ \t]*#{1,6}[ \t]+/gm, ''],
  [/^[ \t]*(?:[-*+]|\d+[.)])[ \t]+/gm, ''],
  [/\[([^\]]*)\]\([^)]*\)/g, '$1'],
  [/(\*\*|__)(?=\S)(.*?\S)\1/g, '$2'],
  // Not those within a word, such as in snake_case.
  [/(^|[\s(])([*_])(?=\S)(.*?\S)\2(?=$|[\s).,;:!?])/g, '$1$3'],
  [/`/g, ''],
  [/\s+/g, ' '],
]

/** The beginning of a text, as plain words on one line. */
export function replyPreview(text: string): string {
  const plain = marks.reduce((rest, [mark, stays]) => rest.replace(mark, stays), text.slice(0, MOST * MARKS)).trim()
  if (plain.length <= MOST) return plain
  const room = MOST - 1
  const lastBlank = plain[room] === ' ' ? room : plain.lastIndexOf(' ', room)
  return `${plain.slice(0, lastBlank > 0 ? lastBlank : wholeCharacters(plain, room)).trimEnd()}…`
}

/** The end of the last character that fits: many take several places. */
const wholeCharacters = (text: string, room: number) =>
  new Intl.Segmenter().segment(text).containing(room)?.index || room
