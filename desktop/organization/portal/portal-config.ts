import { offersPackages } from '../packages/forms.ts'
import type { PortalCore, Turn } from './portal-core.ts'
import type { Grant } from './saved-grant.ts'
import { readConfig } from './session-answers.ts'

/** What the portal can do, as it said last to this sign-in. Nothing before it was asked. */
export function createPortalConfig({ requests }: PortalCore) {
  let said: { readonly deviceId: string; readonly renews: boolean; readonly hasPackages: boolean } | undefined
  return {
    of: ({ deviceId }: Grant) => (said?.deviceId === deviceId ? said : undefined),
    async ask({ portalOrigin, deviceId }: Grant, { signal }: Turn): Promise<void> {
      const config = await requests.json(portalOrigin, '/api/public/config', { signal })
      said = { deviceId, renews: readConfig(config).renews, hasPackages: offersPackages(config) }
    },
  }
}
export type PortalConfig = ReturnType<typeof createPortalConfig>
