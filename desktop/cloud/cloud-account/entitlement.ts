import * as v from 'valibot'
import { lenient, withoutMissing } from '../../ground/forms.ts'
import type { CloudEntitlement } from '../clouds/account-state.ts'
import { moment, tier, whole } from '../clouds/forms.ts'

const entitlementForm = v.object({
  plan: tier,
  tier: lenient(tier),
  status: v.picklist(['active', 'inactive']),
  expiresAt: v.nullable(moment),
  version: whole(0, Number.MAX_SAFE_INTEGER),
})

/**
 * Reads what the account may use, by the service's clock. Whatever the service sells after this app was made is paid, under
 * its own name.
 */
export function createEntitlementReader({ now, warn }: { now: () => number; warn: (line: string) => void }) {
  const told = new Set<string>()

  return (sent: unknown): CloudEntitlement => {
    const read = v.safeParse(entitlementForm, sent)
    if (!read.success) throw new Error('Invalid Cloud entitlement.')
    const { plan: name, tier: named, ...rest } = read.output
    const newer = name !== 'free' && name !== 'pro'
    const plan: CloudEntitlement['plan'] = name === 'free' ? 'free' : 'pro'
    const lasts = rest.expiresAt !== null && rest.expiresAt > now()
    if (rest.status === 'active' && (plan === 'free' || !lasts)) throw new Error('Invalid active Cloud entitlement.')
    if (newer && !told.has(name)) {
      told.add(name)
      warn(`[cloud] Zelk Cloud sent plan "${name}", newer than this app; treating it as paid.`)
    }
    return withoutMissing({ plan, tier: named ?? (newer ? name : undefined), ...rest })
  }
}
