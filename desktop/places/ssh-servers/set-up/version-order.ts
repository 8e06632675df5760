const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:-([A-Za-z\d.-]+))?(?:\+[A-Za-z\d.-]+)?$/

/** Which of two versions is newer: 1 for the first, -1 for the second. Nothing where either is none. */
export function compareVersions(one: unknown, other: unknown): -1 | 0 | 1 | undefined {
  const [first, second] = [one, other].map((version) => typeof version === 'string' && VERSION.exec(version.trim()))
  if (!first || !second) return undefined
  for (const at of [1, 2, 3]) {
    const order = Math.sign(Number(first[at]) - Number(second[at]))
    if (order) return order as -1 | 1
  }
  return orderOfPreReleases(first[4], second[4])
}

function orderOfPreReleases(one: string | undefined, other: string | undefined) {
  // What is released is newer than all that came before it.
  if (!one || !other) return one ? -1 : other ? 1 : 0
  const [parts, others] = [one.split('.'), other.split('.')]
  for (const [at, part] of parts.entries()) {
    const there = others[at]
    if (there === undefined) return 1
    if (part === there) continue
    const [isNumber, isNumberThere] = [/^\d+$/.test(part), /^\d+$/.test(there)]
    if (isNumber && isNumberThere && Number(part) === Number(there)) continue
    const isOlder =
      isNumber && isNumberThere ? Number(part) < Number(there) : isNumber || (!isNumberThere && part < there)
    return isOlder ? -1 : 1
  }
  return parts.length < others.length ? -1 : 0
}
