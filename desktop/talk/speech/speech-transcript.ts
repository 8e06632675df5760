/** What a recogniser says in one go. Whatever else is in it goes on to whoever listens. */
export interface SpeechLine {
  readonly text?: unknown
  /** False for the whole session's last word. */
  readonly partial?: unknown
  /** This stretch of speech is over, and the session goes on. */
  readonly utteranceFinal?: unknown
  /** When that stretch began, by the recogniser's own clock. */
  readonly speechStart?: unknown
  /** Why it can't listen. */
  readonly error?: unknown
}

/** Two stretches that begin no further apart are the same one. */
const SAME_START = 0.01

/**
 * Joins what a recogniser says into one running text: the stretches of speech that are over, then the one that may still
 * change. Some recognisers begin anew after each pause, some say everything again each time, and some correct the end of a
 * stretch once it is over.
 */
export function createSpeechTranscript() {
  let committed = ''
  let current = ''
  /** The stretch that is over, and can still be corrected. */
  let last: string | undefined
  let lastStart: number | undefined

  return (line: SpeechLine): SpeechLine => {
    if (typeof line.text !== 'string') return line
    hear(line.text.trim(), line)
    return { ...line, text: join(committed, current) }
  }

  function hear(said: string, { partial, utteranceFinal, speechStart }: SpeechLine) {
    const start = utteranceFinal === true && Number.isFinite(speechStart) ? (speechStart as number) : undefined
    const isNew = start !== undefined && lastStart !== undefined && start > lastStart + SAME_START
    const text = !isNew && committed && beginsWith(said, committed) ? said.slice(committed.length).trimStart() : said
    if (!text) return
    if (last !== undefined) {
      const isSameAudio =
        start !== undefined && start === lastStart && (beginsWith(text, last) || beginsWith(last, text))
      if (!isNew && (text === last || isSameAudio)) {
        current = text
        last = text
        return
      }
      if (isNew || !beginsWith(text, last)) {
        committed = join(committed, last)
        last = undefined
      }
    }
    current = text
    if (utteranceFinal === true || partial === false) last = text
    lastStart = start ?? lastStart
  }
}

const join = (first: string, second: string) => (first && second ? `${first} ${second}` : first || second)

const LETTER_LAST = /[\p{L}\p{M}\p{N}]$/u
const LETTER_NEXT = /^['’]?[\p{L}\p{M}\p{N}]/u
const scripts = ['Han', 'Hiragana', 'Katakana', 'Thai', 'Lao', 'Khmer', 'Myanmar'].map((name) => `\\p{scx=${name}}`)
/** Of a language that puts no blanks between its words. */
const UNSPACED = new RegExp(`^[${scripts.join('')}]`, 'u')

/** Whether a text begins with another, which must end where a word does: "Not now" doesn't begin with "No". */
function beginsWith(text: string, start: string): boolean {
  if (!text.startsWith(start)) return false
  const rest = text.slice(start.length)
  const isWithinWord = LETTER_LAST.test(start) && LETTER_NEXT.test(rest)
  return !isWithinWord || UNSPACED.test(rest) || UNSPACED.test([...start.slice(-2)].at(-1) ?? '')
}
