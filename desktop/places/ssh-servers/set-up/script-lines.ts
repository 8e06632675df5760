import { TOKEN_PREFIXES } from '../../../ground/token-forms.ts'

/** What a script found, by its own names. */
export type Facts = ReadonlyMap<string, string>

type Line =
  | { readonly kind: 'step'; readonly step: string }
  | { readonly kind: 'done' }
  | { readonly kind: 'fail'; readonly code: string; readonly detail: string }
  | { readonly kind: 'fact'; readonly key: string; readonly value: string }

/** Reads what a script tells the app. All else is the noise of the programs that it runs, or a greeting. */
export function parseLine(line: string): Line | undefined {
  const [, step] = /^@@step ([a-z]+)$/.exec(line) ?? []
  if (step) return { kind: 'step', step }
  if (line === '@@done') return { kind: 'done' }
  const [, code, detail = ''] = /^@@fail ([A-Za-z]+) ?(.*)$/.exec(line) ?? []
  if (code) return { kind: 'fail', code, detail: redact(detail) }
  const [, key, value = ''] = /^@@fact ([a-z_]+)=(.*)$/.exec(line) ?? []
  return key ? { kind: 'fact', key, value } : undefined
}

const [OURS] = TOKEN_PREFIXES.session.split('_')
const TOKEN = new RegExp(`\\b${OURS}_[a-z]+_[\\w-]{8,}`, 'g')

/** Takes out what would let somebody in, before anybody sees or copies it. */
export const redact = (text: string) =>
  text.replace(TOKEN, `${OURS}_…`).replace(/\b[A-Z\d]{4}(?:-[A-Z\d]{4}){2}\b/g, '····-····-····')
