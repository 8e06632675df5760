import type { NativeText } from '../../ground/words/native-text.ts'
import { CONNECT_PROBLEM_KEYS } from './connect-problems.ts'
import { EXAMPLE_ADDRESS } from './server-address.ts'
import { type FoundServer, type ProbeNeeds, type ProbeProblem, probeServer } from './server-probe.ts'

/** Saves a server and shows its pairing page. */
type OpenFound = (found: FoundServer, name?: unknown) => Promise<unknown>

/** Leads from what a person typed or pasted to the server that answers there. */
export function createServerConnect({ t, ...needs }: ProbeNeeds & { readonly t: NativeText }) {
  const probe = (address: string, code?: string) => probeServer({ address, code }, needs)

  return {
    /** Only looks. */
    probe,
    /** For a person who has seen in the page what they connect to. */
    async connect(
      address: string,
      code: string,
      open: OpenFound,
    ): Promise<{ outcome: 'connected'; label: string } | ProbeProblem> {
      const found = await probe(address, code)
      if (found.outcome === 'problem') return found
      await open(found)
      return { outcome: 'connected', label: found.label }
    },
    /** For a link from elsewhere: asks first, and answers whether the server opened. Fails with a sentence for the person. */
    async connectAsking(
      link: unknown,
      name: unknown,
      { ask, open }: { ask(found: FoundServer): Promise<boolean>; open: OpenFound },
    ): Promise<boolean> {
      const found = await probe(typeof link === 'string' ? link : '')
      if (found.outcome === 'problem')
        throw new Error(t(CONNECT_PROBLEM_KEYS[found.problem], { host: found.host ?? '', example: EXAMPLE_ADDRESS }))
      if (!(await ask(found))) return false
      await open(found, name)
      return true
    },
  }
}
export type ServerConnect = ReturnType<typeof createServerConnect>
