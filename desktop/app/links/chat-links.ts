import { parseAppLink } from './app-links.ts'

const CHAT_LINK_PREFIXES = ['marlzelk://thread/', 'marlzelk://bot/']
const MAX_LINK_LENGTH = 1024

/** The link to a thread, a bot or an app inside the page. The page checks it against its own chats. */
export function chatLinkFrom(value: unknown): string | null {
  const link = typeof value === 'string' ? value.trim() : ''
  if (link.length > MAX_LINK_LENGTH) return null
  const isChat = CHAT_LINK_PREFIXES.some((prefix) => link.toLowerCase().startsWith(prefix))
  return isChat || parseAppLink(link)?.window === false ? link : null
}

/** The address of a package file that a link offers for installing, when it lies where packages may come from. */
export function packageUrlFromDeepLink(value: unknown, hosts = allowedPackageHosts()): string | null {
  const link = URL.parse(String(value))
  if (link?.protocol !== 'marlzelk:' || link.host !== 'install') return null
  const file = URL.parse(link.searchParams.get('url') ?? '')
  if (file?.protocol !== 'https:' || file.username || file.password || file.port) return null
  return hosts.includes(file.hostname) && /\.(md|json)$/.test(file.pathname) ? file.href : null
}

const first = <Found>(argv: readonly string[], read: (value: string) => Found | null) =>
  argv.map((value) => read(value)).find((found) => found !== null) ?? null

export const chatLinkFromCommandLine = (argv: readonly string[]) => first(argv, chatLinkFrom)
export const packageUrlFromCommandLine = (argv: readonly string[], hosts = allowedPackageHosts()) =>
  first(argv, (value) => packageUrlFromDeepLink(value, hosts))

/** `KIV_PACKAGE_HOSTS`: the hosts that packages may come from, between commas. */
const allowedPackageHosts = () => (process.env.KIV_PACKAGE_HOSTS ?? '').toLowerCase().split(',').filter(Boolean)
