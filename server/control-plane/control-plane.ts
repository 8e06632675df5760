import { join } from 'node:path'
import type { Clock } from '../clock.ts'
import type { Control } from '../control.ts'
import { Answer, type Caller, createHandler, type Incoming, NOBODY, refused, rowsIn } from '../http.ts'
import type { Random } from '../random.ts'
import { openStore } from '../workspace/store.ts'
import { type Addresses, type Authority, openAddresses } from './addresses.ts'
import { type Installations, openInstallations } from './installations.ts'
import { openPeople, type People } from './people.ts'

interface Needs {
  /** Keeps people, their computers and those computers' host names. */
  readonly dataDir: string
  readonly control: Control
  readonly clock: Clock
  readonly random: Random
  readonly authority?: Authority | undefined
  origin(): string
}

export interface ControlPlane extends Needs {
  readonly people: People
  readonly installations: Installations
  readonly addresses: Addresses
}

/** Lets phones reach a person's computers from anywhere: each has an address here, and whoever runs it proves it. */
export async function openControlPlane({ restart, ...needs }: Needs & { restart(): void }) {
  const { control, clock, random } = needs
  const store = openStore(join(needs.dataDir, 'control-plane.db'), { diskFull: () => control.state().fullDisk })
  const people = openPeople({ store, random })
  const installations = openInstallations({ store, random })
  const addresses = openAddresses({ ...needs, installations })
  const rows = await rowsIn<ControlPlane>(new URL('rows/', import.meta.url), {
    ...needs,
    people,
    installations,
    addresses,
  })
  const handle = createHandler({ rows, identify, control, clock, restart })

  return {
    /** Each answer has a name, by which its support would find it. */
    async handle(request: Incoming) {
      const answer = await handle(request)
      return new Answer({ ...answer, headers: { ...answer.headers, 'x-request-id': random.id() } })
    },
    people,
    installations,
    begin: addresses.begin,
    async close() {
      await addresses.close()
      store.close()
    },
  }

  function identify({ headers }: Incoming): Caller | Answer {
    const [, token] = headers.authorization?.match(/^Bearer (.+)$/) ?? []
    if (!token) return NOBODY
    return people.callerOf(token) ?? installations.callerOf(token) ?? refused(401, 'unauthorized')
  }
}
