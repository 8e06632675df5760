import { CONTROL_PLANE_ORIGIN } from '../../ground/hosted-service.ts'
import { isSafeAddress } from '../../ground/safe-address.ts'
import { isBare } from './forms.ts'

/** The origin of a control plane, if it may be one: by https, or on this very computer. Else an empty text. */
export function controlPlaneOrigin(address: string): string {
  const url = URL.parse(address.trim())
  return url && isBare(url) && isSafeAddress(url) ? url.origin : ''
}

/**
 * The control plane that this launch talks to, or an empty text for none. A name in the environment counts alone, also
 * one that is wrong or empty: no code may go elsewhere by accident.
 */
export function resolveCompanionControlPlaneURL({
  packaged,
  env,
}: {
  readonly packaged: boolean
  readonly env: NodeJS.ProcessEnv
}): string {
  const named = env.KIV_CONTROL_PLANE_URL
  if (named !== undefined) return controlPlaneOrigin(named)
  return packaged ? CONTROL_PLANE_ORIGIN : ''
}
