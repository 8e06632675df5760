import { createHash } from 'node:crypto'
import { readdirSync, readFileSync, statSync } from 'node:fs'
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

/**
 * Where pages have the files that belong to them, under a name that changes with any of these. So a browser keeps them, and a
 * start of the app asks for none.
 */
export function keptFiles(): string {
  const files = readdirSync(FOLDER, { recursive: true, encoding: 'utf8' }).map((name) => {
    const { size, mtimeMs } = statSync(new URL(name, FOLDER))
    return [name, size, mtimeMs]
  })
  return `/kept/${createHash('sha1').update(JSON.stringify(files)).digest('base64url')}/`
}

/** A file of `pages/` by its path there; a page also without its ".html". Nothing when there is none. */
export function pageFile(path: string): Answer | undefined {
  const [, kept, name = ''] = /^\/*(kept\/[\w-]+\/)?(.*)/.exec(path) ?? []
  if (!/^[\w-]+(?:[./][\w-]+)*$/.test(name)) return undefined
  const type = TYPES[extname(name)]
  try {
    const file = readFileSync(new URL(type ? name : `${name}.html`, FOLDER))
    return new Answer({
      headers: {
        'content-type': type ?? 'text/html; charset=utf-8',
        'content-security-policy': POLICY,
        // A page from before an update may still ask for its files.
        'cache-control': kept && `/${kept}` === keptFiles() ? 'max-age=31536000, immutable' : 'no-cache',
      },
      body: type ? file : file.toString().replace(/(?<=(?:href|src)=")\/(?=[^"]+\.(?:css|js)")/g, keptFiles()),
    })
  } catch {
    return undefined
  }
}
