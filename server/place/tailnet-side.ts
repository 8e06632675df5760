import { dirname } from 'node:path'
import * as v from 'valibot'
import { tailnetHosts, tailnetOrigin } from '../../desktop/places/servers/tailnet.ts'
import { openTailscale } from '../tailscale/tailscale.ts'

const form = v.object({
  type: v.literal('marlzelk:tailnet-share'),
  share: v.nullable(
    v.object({ name: v.string(), served: v.optional(v.string()), addresses: v.optional(v.literal('interface')) }),
  ),
})

/**
 * This computer's server as the person's other computers find it on their tailnet. It says where it answers, and listens
 * nowhere itself: only on a made-up tailnet does it make as if.
 */
export function createTailnetSide({
  tool,
  port,
  toDesktop,
}: {
  /** Of a made-up Tailscale. */
  tool: string | undefined
  port: number
  toDesktop: (message: object) => void
}) {
  const tailscale = tool ? openTailscale(dirname(tool)) : undefined
  let share: v.InferOutput<typeof form>['share'] = null
  let said: string | undefined

  /** Where it answers now, and under which names it listens. */
  function now() {
    if (!share || !tailscale) return { origin: share?.served ?? null, listening: [] }
    const { name, served, addresses: also } = share
    const { state, addresses } = tailscale.state()
    if (state !== 'Running') return { origin: null, listening: [] }
    const listening = served && !also ? [] : [...tailnetHosts({ name, addresses, port })]
    return { origin: served ?? tailnetOrigin(name, port), listening }
  }
  function say(answer = now()) {
    said = JSON.stringify(answer)
    toDesktop({ type: 'marlzelk:tailnet-share-state', ...answer, error: null })
  }

  return {
    learn(message: unknown) {
      const given = v.safeParse(form, message)
      if (!given.success) return
      const isFirst = said === undefined
      share = given.output.share
      say()
      // Tailscale comes and goes.
      if (isFirst) tailscale?.onChange(() => JSON.stringify(now()) !== said && say())
    },
  }
}
