import { redactSecrets } from './secret-masks.ts'

interface DiagnosticsFacts {
  readonly app: Readonly<Record<string, string | number | boolean>>
  /** The server's configuration, as it sums it up itself. */
  readonly configuration: unknown
  /** The server's own section on how long things take. */
  readonly timings: string
  readonly crashLog: string
  readonly serverLog: string
  readonly updaterLog: string
  readonly now?: Date
}

/** A text on this app's state that can be pasted into a public issue. */
export function buildDiagnosticsReport({ now = new Date(), ...facts }: DiagnosticsFacts): string {
  const { app, configuration, timings, crashLog, serverLog, updaterLog } = facts
  const summary = flatten(configuration)
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([key, value]) => `${key}=${value}`)
  const linesOr = (text: string, otherwise: string) => (text.trim() ? redactSecrets(text).split(/\r?\n/) : [otherwise])
  const serverHeading = serverLog.trim()
    ? '## Server log tail — known credential patterns auto-masked'
    : '## Server log tail'

  return [
    ['Marlzelk diagnostics', `Generated: ${now.toISOString()}`],
    ['## App', ...Object.entries(app).map(([key, value]) => `${key}=${value}`)],
    [
      '## Configuration',
      '# presence/count/mode only — credentials stay OS-encrypted and are never read',
      ...(summary.length > 0 ? summary : ['(no configuration summary available)']),
    ],
    [...(timings.trim() ? [] : ['## Performance']), ...linesOr(timings, '(server timings unavailable)')],
    [
      '## Desktop crash events — privacy-safe metadata only',
      ...linesOr(crashLog, '(no desktop crash events available)'),
    ],
    [serverHeading, ...linesOr(serverLog, '(server log unavailable)')],
    [
      '## Updater log tail — credentials and URL parameters auto-masked',
      ...linesOr(updaterLog, '(updater log unavailable)'),
    ],
  ]
    .map((section) => `${section.join('\n')}\n`)
    .join('\n')
}

/** Only switches and counts: texts can carry names, paths and accounts. */
function flatten(summary: unknown, path: readonly string[] = []): [string, number | boolean][] {
  if (typeof summary !== 'object' || summary === null || Array.isArray(summary)) return []
  return Object.entries(summary).flatMap(([key, value]): [string, number | boolean][] => {
    const keys = [...path, key]
    if (typeof value === 'boolean' || Number.isFinite(value)) return [[keys.join('.'), value]]
    return keys.length < 4 ? flatten(value, keys) : []
  })
}

/** By the person's own clock. */
export function diagnosticsFileName(date = new Date()): string {
  const digits = (...parts: number[]) => parts.map((part) => String(part).padStart(2, '0')).join('')
  const day = digits(date.getFullYear(), date.getMonth() + 1, date.getDate())
  return `marlzelk-diagnostics-${day}-${digits(date.getHours(), date.getMinutes(), date.getSeconds())}.txt`
}
