import * as v from 'valibot'
import type { Deed } from './deeds.ts'

const access = v.object({ url: v.string(), token: v.string() })
const told = v.object({ type: v.literal('marlzelk:managed-composio'), access: v.nullable(access) })
const ownKey = v.object({ composio: v.object({ apiKey: v.string() }) })

const SAYS = {
  key: 'My connected apps run on your own key.',
  'sign-in': 'My connected apps come with your sign-in.',
  nothing: 'I have no connected apps yet. They come with your sign-in, or with a key of your own.',
}

/** What this computer's bots use connected apps by. Nothing here calls any: it only tells what a server would call them with. */
export function createConnectedApps(env: NodeJS.ProcessEnv) {
  let key = env.COMPOSIO_API_KEY
  let included = v.is(access, { url: env.KIV_COMPOSIO_BROKER_URL, token: env.KIV_COMPOSIO_BROKER_TOKEN })
  const runsOn = () => (key && 'key') || (included && 'sign-in') || 'nothing'
  const deeds: readonly Deed[] = [{ told: /^apps[.!?]?$/i, does: () => ({ says: SAYS[runsOn()] }) }]

  return {
    runsOn,
    deeds,
    /** Hears over the private port what comes with the sign-in. */
    learn(message: unknown) {
      if (v.is(told, message)) included = message.access !== null
    },
    /** A change of the settings may bring a key of the person's own, or take it away by an empty one. */
    configured(change: unknown) {
      if (v.is(ownKey, change)) key = change.composio.apiKey
    },
  }
}
export type ConnectedApps = ReturnType<typeof createConnectedApps>
