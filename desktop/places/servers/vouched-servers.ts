import { readFileSync } from 'node:fs'
import type { Life } from '../../../platform/life.ts'

const VOUCHED = 'unsafely-treat-insecure-origin-as-secure'

/**
 * The engine gives pages over plain http no microphone. Those of the person's saved servers get it where the way there is
 * private. That counts only before the engine starts, so a server has it from the launch after the one that saved it.
 */
export async function vouchForServers({
  path,
  switches,
}: {
  path: string
  switches: Pick<Life['switches'], 'read' | 'set'>
}) {
  const text = textAt(path)
  // Most people have none of them, and their launch loads nothing for it.
  if (!text.includes('"http:')) return
  const [{ parseEnvironments }, { isRemote }, { isLoopbackHost, isPrivateHost }] = await Promise.all([
    import('../environments/environments-text.ts'),
    import('../../ground/saved-places/environments.ts'),
    import('./server-address.ts'),
  ])
  const origins = parseEnvironments(text)
    .state.environments.filter(isRemote)
    .map(({ origin }) => new URL(origin))
    .filter(({ protocol, hostname }) => protocol === 'http:' && isPrivateHost(hostname) && !isLoopbackHost(hostname))
    // A comma would add a second address to the engine's list.
    .flatMap(({ origin }) => (origin.includes(',') ? [] : [origin]))
  const before = switches.read(VOUCHED)
  if (origins.length) switches.set(VOUCHED, [...(before ? [before] : []), ...origins].join(','))
}

function textAt(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
