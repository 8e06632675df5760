/** Whether a version comes after another. A release does after its own previews: "2.0.0" after "2.0.0-beta.10". */
export function isNewerVersion(candidate: unknown, base: unknown): boolean {
  if (typeof candidate !== 'string' || typeof base !== 'string') return false
  const [one, other] = [parts(candidate), parts(base)]
  for (let at = 0; at < Math.max(one.numbers.length, other.numbers.length); at += 1) {
    const difference = (one.numbers[at] ?? 0) - (other.numbers[at] ?? 0)
    if (difference) return difference > 0
  }
  if (!one.preview || !other.preview) return !one.preview && other.preview !== ''
  return one.preview.localeCompare(other.preview, 'en', { numeric: true }) > 0
}

function parts(version: string) {
  const [whole = ''] = version.trim().replace(/^v/, '').split('+')
  const [core = '', ...preview] = whole.split('-')
  return { numbers: core.split('.').map((part) => Number.parseInt(part, 10) || 0), preview: preview.join('-') }
}
