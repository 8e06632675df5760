import type { Bridge } from '../../../platform/pages.ts'
import { bridgeScript } from './bridge-script.ts'
import {
  CLOUD_DESKTOP_ARG,
  COMPANY_DESKTOP_ARG,
  LOCAL_ORIGIN_SWITCH,
  REMOTE_CLIENT_ARG,
  SCREEN_SCALE_SWITCH,
  SOFTWARE_RENDERING_ARG,
  VERSION_SWITCH,
} from './page-switches.ts'

interface Facts {
  /** Where this computer's own pages come from. A page that isn't told takes itself for one of them. */
  readonly localOrigin: () => string
  readonly screenScale: () => number
  readonly packaged: boolean
  readonly version: string
  readonly softwareRendering: boolean
  /** This desktop shows another computer's server. */
  readonly isRemoteClient: () => boolean
  /** The hosted service's account can be used here. */
  readonly cloudHere: () => boolean
}

/** The bridge of each of the windows and views that show a server's pages. */
export function createPageBridges(facts: Facts) {
  const { localOrigin, screenScale, packaged, version, softwareRendering, isRemoteClient, cloudHere } = facts
  const script = bridgeScript()
  const rendering = softwareRendering ? [SOFTWARE_RENDERING_ARG] : []
  const company = () => (packaged && !isRemoteClient() ? [COMPANY_DESKTOP_ARG] : [])
  const cloud = () => (!packaged && cloudHere() ? [CLOUD_DESKTOP_ARG] : [])

  const bridge = (own: () => readonly string[]): Bridge => ({
    script,
    switches: () => [
      `${LOCAL_ORIGIN_SWITCH}${localOrigin()}`,
      `${SCREEN_SCALE_SWITCH}${screenScale()}`,
      `${VERSION_SWITCH}${version}`,
      ...(isRemoteClient() ? [REMOTE_CLIENT_ARG] : []),
      ...own(),
    ],
  })

  return {
    mainWindow: bridge(() => [...company(), ...cloud(), ...rendering]),
    rail: bridge(() => [...company(), ...cloud()]),
    savedApp: bridge(() => [...company(), ...rendering]),
  }
}
