import { setTimeout as sleep } from 'node:timers/promises'

/** Milliseconds in which more can come: a page may show hundreds of pictures from there. */
const rest = 500

/**
 * Has the engine ask hosts without encryption again. A server can want every request to its host encrypted, for years and at
 * every port, and so cut the person off from another one there that can't do it.
 */
export function createPlainHosts({
  inEnginePage,
  log,
}: {
  /** Runs a script in one of the engine's own pages. */
  inEnginePage(url: string, script: string): Promise<void>
  log: (line: string) => void
}) {
  const cutOff = new Set<string>()

  /** What counts for a host can be the word of one above it. */
  function allow(host: string) {
    const names = host.split('.').map((_, at, all) => all.slice(at).join('.'))
    const orders = names.map((name) => `chrome.send('domainSecurityPolicyDelete', [${JSON.stringify(name)}])`)
    return inEnginePage('chrome://net-internals/#hsts', `void [${orders}]`)
  }

  return {
    allow,
    /** A page got this answer. Its own requests would fail from now on where that cuts it off from its server. */
    async heard(page: string, { url, headers }: { readonly url: string; readonly headers: object }) {
      if (!page.startsWith('http:') || !url.startsWith('https:')) return
      const [{ hostname }, by] = [new URL(page), new URL(url)]
      if (!`.${hostname}`.endsWith(`.${by.hostname}`) || cutOff.has(hostname)) return
      if (!Object.keys(headers).some((name) => name.toLowerCase() === 'strict-transport-security')) return
      cutOff.add(hostname)
      await sleep(rest, undefined, { ref: false })
      cutOff.delete(hostname)
      await allow(hostname).catch((error) => log(`${hostname} is asked with encryption alone: ${error.message}`))
    },
  }
}
