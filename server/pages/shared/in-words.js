/** What the desktop answers, as a person reads it: `{ outcome: 'wrong-code' }` is "Wrong code". */
export function inWords(answer) {
  if (answer === undefined || answer === true) return 'Done'
  if (answer === null || answer === '') return 'Nothing'
  if (typeof answer !== 'object') return `${spoken(answer)}`
  if (Array.isArray(answer)) return answer.map(inOneLine).join('\n') || 'Nothing'
  const { ok, outcome, reason, message } = answer
  const came = message ?? reason ?? outcome ?? (ok === false ? 'That didn’t work' : ok && 'Done')
  return came ? sentence(came) : lines(answer).join('\n') || 'Nothing'
}

/** One for each fact; those that belong together stand below their name. */
const lines = (facts, inset = '') =>
  Object.entries(facts).flatMap(([name, fact]) => {
    const label = inset + sentence(name)
    if (fact === null || fact === undefined) return []
    if (Array.isArray(fact)) return [label, ...fact.map((one) => `${inset}  ${inOneLine(one)}`)]
    return typeof fact === 'object' ? [label, ...lines(fact, `${inset}  `)] : [`${label}: ${spoken(fact)}`]
  })

const inOneLine = (fact) =>
  typeof fact === 'object'
    ? Object.values(fact ?? {})
        .filter(isPlain)
        .map(spoken)
        .join(', ')
    : fact
const isPlain = (fact) => typeof fact === 'string' || typeof fact === 'number'

function spoken(fact) {
  if (typeof fact === 'boolean') return fact ? 'yes' : 'no'
  // No other number is that large.
  return fact > 1e12 ? new Date(fact).toLocaleString('en') : fact
}

/** Names and codes of the desktop, such as `expiresAt` and `wrong-code`, in plain words. What is a sentence stays one. */
function sentence(text) {
  const words = /\s/.test(text)
    ? text
    : text.replace(/[_-]/g, ' ').replace(/\B[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`)
  return words[0].toUpperCase() + words.slice(1)
}
