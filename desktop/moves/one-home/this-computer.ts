import { createHash } from 'node:crypto'
import { hostname } from 'node:os'
import * as v from 'valibot'
import { cleaner, lenient } from '../../ground/forms.ts'
import type { JsonFile } from '../../ground/json-file.ts'
import { DESCRIPTOR } from '../../ground/server-identity.ts'
import type { HomeHere, ThisComputer } from './needs.ts'

/** Must never change: the hosted service and every Cloud know this computer by what comes of it. */
const PREFIX = 'marlzelk-installation:'
const HOST_NAME_MAX = 120
const SHORT_NAME_MAX = 80

const description = cleaner(v.object({ environmentId: v.pipe(v.string(), v.nonEmpty()), label: lenient(v.string()) }))
const connections = cleaner(v.object({ computer: v.object({ label: v.string() }) }))

/** The same across all sign-ins. Its server's own id never leaves this computer. */
export const installationOf = (environmentId: string) =>
  createHash('sha256')
    .update(PREFIX + environmentId)
    .digest('base64url')

/** What My Cloud and the person's other computers call this one. */
export async function computerName({ json }: Pick<HomeHere, 'json'>): Promise<string> {
  const read = connections(await json('/api/cloud-connections').catch(() => null))
  return read?.computer.label.trim().slice(0, SHORT_NAME_MAX) || 'this computer'
}

/**
 * The machine, where that isn't the first one that used these bots' folder. Whoever copies all that is theirs to a new
 * computer, and goes on using both, has two by one id.
 */
export function copiedTo(machine: string | null, first: JsonFile): string | undefined {
  if (machine === null) return undefined
  try {
    return first.read() === machine ? undefined : machine
  } catch {
    // It is the first, as far as anybody knows.
  }
  try {
    first.write(machine)
  } catch {
    // The next start tries again.
  }
  return undefined
}

/** Who this computer is; nothing while its server hasn't said so. */
export function createThisComputer({
  local,
  host = hostname,
  copy = () => undefined,
}: {
  readonly local: Pick<HomeHere, 'json'>
  readonly host?: () => string
  /** Tells it from the one that its folders were copied from. */
  readonly copy?: () => string | undefined
}) {
  let known: string | undefined
  let holder: string | undefined
  const ask = (route: string) => local.json(route).catch(() => null)

  async function describe() {
    const told = description(await ask(DESCRIPTOR))
    if (told) known ??= installationOf(told.environmentId)
    return told
  }

  return {
    async installation(): Promise<string | null> {
      if (known === undefined) await describe()
      return known ?? null
    },
    async me(): Promise<ThisComputer | null> {
      const told = await describe()
      if (!told || known === undefined) return null
      const lentAs = connections(await ask('/api/cloud-connections'))?.computer.label
      const names = [host().slice(0, HOST_NAME_MAX), lentAs, told.label].filter((name) => name !== undefined)
      // Only one computer at a time runs My Cloud's bots, or moves there.
      holder ??= installationOf([told.environmentId, copy() ?? []].flat().join(' '))
      return { holder, environmentId: told.environmentId, names: names.filter(Boolean) }
    },
  }
}
