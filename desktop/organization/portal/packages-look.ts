import { isWithin } from '../../ground/clock.ts'
import { succeeds } from '../../ground/steps.ts'
import { readPointer } from '../packages/forms.ts'
import type { PortalConfig } from './portal-config.ts'
import type { PortalCore, Turn } from './portal-core.ts'

const ASK_MS = 600_000

/** Has the packages follow a look at the portal that went well. */
export function createPackagesLook(core: PortalCore, config: PortalConfig) {
  const { clock } = core
  let askedAt: number | undefined

  return async (turn: Turn): Promise<void> => {
    const grant = core.grant()
    if (!grant) return
    if (!config.of(grant) && (askedAt === undefined || !isWithin(ASK_MS, askedAt, clock.now()))) {
      askedAt = clock.now()
      await succeeds(config.ask(grant, turn))
    }
    const company = core.company()
    if (!turn.current() || core.grant() !== grant || !company) return
    const { portalOrigin, organizationId, deviceId } = grant
    const capable = config.of(grant)?.hasPackages
    await core.packages.synchronized({
      identity: { portalOrigin, organizationId, deviceId },
      capable,
      pointer: capable ? readPointer(company.packages) : undefined,
      generation: turn.number,
    })
  }
}
