import type { Clock } from '../../ground/clock.ts'
import { ask, type Fetch } from '../../ground/requests.ts'
import { LOOK_MS } from './who-answers.ts'

/** A configuration can hold the person's picture. */
const CONFIG_MAX_BYTES = 16 * 2 ** 20

/** What this computer's server says by a route. Nothing while it doesn't answer. */
export async function askHere(route: string, { local, clock }: { readonly local: Fetch; readonly clock: Clock }) {
  const answer = await ask(route, { fetch: local, wholeMs: LOOK_MS, clock, maxBytes: CONFIG_MAX_BYTES })
  return answer.outcome === 'answer' && answer.ok ? answer.json : undefined
}
