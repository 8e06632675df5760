import { readFileSync } from 'node:fs'
import { extname } from 'node:path'
import { Answer } from './http.ts'

const FOLDER = new URL('pages/', import.meta.url)
const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.woff2': 'font/woff2',
}
/** The pages run their own scripts alone, and reach no other server. */
const POLICY = [
  "default-src 'self'",
  // A bot's picture can be one such address, and one that is large is drawn anew from its bytes.
  "connect-src 'self' data:",
  "img-src 'self' data: blob:",
  "style-src 'self' 'unsafe-inline'",
  "base-uri 'none'",
  "form-action 'self'",
].join('; ')

/** A file of `pages/` by its path there; a page also without its ".html". Nothing when there is none. */
export function pageFile(path: string): Answer | undefined {
  const name = path.replace(/^\/+/, '')
  if (!/^[\w-]+(?:[./][\w-]+)*$/.test(name)) return undefined
  const type = TYPES[extname(name)]
  try {
    return new Answer({
      headers: {
        'content-type': type ?? 'text/html; charset=utf-8',
        'content-security-policy': POLICY,
        'cache-control': 'no-cache',
      },
      body: readFileSync(new URL(type ? name : `${name}.html`, FOLDER)),
    })
  } catch {
    return undefined
  }
}
