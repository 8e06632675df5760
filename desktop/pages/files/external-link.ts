const ONE_ADDRESS = /^(?!\/)[^\s\p{Cc}@,;]+@[^\s\p{Cc}@,;]+$/u
const CONTROL = /\p{Cc}/u

/** The address that the system may open for a page's link: a web page, a draft to one person, or a note. Fails for all else. */
export function externalLinkUrl(rawUrl: unknown): string {
  if (typeof rawUrl === 'string' && /^\s*mailto:/i.test(rawUrl)) return emailDraftUrl(rawUrl)
  if (typeof rawUrl === 'string' && /^\s*obsidian:/i.test(rawUrl)) return obsidianNoteUrl(rawUrl)
  return externalWebUrl(rawUrl)
}

export function externalWebUrl(rawUrl: unknown): string {
  if (typeof rawUrl !== 'string') throw new Error('A web address is required')
  const url = URL.parse(rawUrl) ?? refuse('That web address is invalid')
  if (url.protocol !== 'https:' && url.protocol !== 'http:') refuse('Only web links can be opened')
  if (url.username || url.password) refuse('Web links must not include user credentials')
  return url.href
}

/**
 * A draft goes to one person: no copies, no attachment. Mail programs know no fragment, and some look for fields inside
 * a text too, so the signs that would begin one there are escaped.
 */
function emailDraftUrl(rawUrl: string): string {
  const url = URL.parse(rawUrl.replaceAll('#', '%23')) ?? refuse('That email link is invalid')
  const address = decoded(url.pathname, 'That email link is invalid')
  if (url.protocol !== 'mailto:') refuse('Only email links can be drafted')
  if (!ONE_ADDRESS.test(address)) refuse('An email link names one address')
  const fields = [...url.searchParams.keys()].map((name) => name.toLowerCase())
  if (!fields.every((name) => name === 'subject' || name === 'body'))
    refuse('An email link carries only a subject and a body')
  url.search = url.search.replace(/(?<==)[^&]+/g, (text) => text.replace(/[=?,;]/g, encodeURIComponent))
  return url.href
}

/** The note app's links can also run commands and write notes. Only opening one in a vault gets through. */
function obsidianNoteUrl(rawUrl: string): string {
  const invalid = 'That Obsidian link is invalid'
  // Looked for in the raw text: parsing would drop them.
  if (CONTROL.test(rawUrl)) refuse(invalid)
  const url = URL.parse(rawUrl) ?? refuse(invalid)
  if (url.protocol !== 'obsidian:') refuse('Only Obsidian links can open notes')
  const { host, pathname, username, password, hash } = url
  if (host !== 'open' || pathname || username || password || hash || url.href.includes('#'))
    refuse('An Obsidian link only opens a note')
  // A plus means a space to some readers and a plus to others.
  if (url.search.includes('+')) refuse(invalid)

  const given = new Map<string, string>()
  for (const pair of url.search
    .slice(1)
    .split('&')
    .filter((_, at, pairs) => pairs.length > 1 || pairs[at])) {
    const [name = '', value, ...more] = pair.split('=').map((part) => decoded(part, invalid))
    if (value === undefined || more.length > 0 || !['vault', 'file'].includes(name) || given.has(name))
      refuse('An Obsidian link carries only a vault and a file')
    if (!value?.trim() || CONTROL.test(value)) refuse(invalid)
    given.set(name, value as string)
  }
  if (!given.has('vault')) refuse('An Obsidian link names its vault')
  if (leavesVault(given.get('file') ?? '')) refuse('An Obsidian link opens a file inside its vault')
  return url.href
}

const leavesVault = (file: string) => /^([\\/~]|[A-Za-z]:)/.test(file) || file.split(/[\\/]/).includes('..')

function decoded(text: string, refusal: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return refuse(refusal)
  }
}

function refuse(message: string): never {
  throw new Error(message)
}
