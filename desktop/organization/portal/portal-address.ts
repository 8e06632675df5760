const AT_HOME = ['localhost', '127.0.0.1', '[::1]']

/** The origin of an organization's portal, as the person typed it. Fails unless it is that alone, and safe on its way. */
export function portalOrigin(typed: unknown): string {
  const url = URL.parse(String(typed).trim())
  const isSafe = url?.protocol === 'https:' || (url?.protocol === 'http:' && AT_HOME.includes(url.hostname))
  const isMore = !url || url.username || url.password || url.search || url.hash || url.pathname !== '/'
  if (isMore || !isSafe) throw new Error("Enter the exact HTTPS address of your organization's Admin portal.")
  return url.origin
}
