import type { BridgeWorld } from '../../../platform/hub.ts'
import { yes } from './conversions.ts'
import { readNow } from './forms.ts'
import {
  CLOUD_DESKTOP_ARG,
  COMPANY_DESKTOP_ARG,
  LOCAL_ORIGIN_SWITCH,
  REMOTE_CLIENT_ARG,
  SCREEN_SCALE_SWITCH,
  SOFTWARE_RENDERING_ARG,
  VERSION_SWITCH,
} from './page-switches.ts'

declare const location: { readonly origin: string }

export type DesktopFacts = ReturnType<typeof readSwitches>
export type PageFacts = ReturnType<typeof askAboutPage>

/** What the main process says of the desktop, and whether this document is of this computer's own server. */
export function readSwitches(switches: readonly string[]) {
  const value = (name: string) => switches.find((given) => given.startsWith(name))?.slice(name.length)
  const localOrigin = value(LOCAL_ORIGIN_SWITCH)
  const company = switches.includes(COMPANY_DESKTOP_ARG)
  return {
    localOrigin,
    ownPage: localOrigin === undefined || location.origin === localOrigin,
    company,
    cloud: company || switches.includes(CLOUD_DESKTOP_ARG),
    remoteClient: switches.includes(REMOTE_CLIENT_ARG),
    softwareRendering: switches.includes(SOFTWARE_RENDERING_ARG),
    version: (value(VERSION_SWITCH) ?? '').slice(0, 64),
    screenScale: Number(value(SCREEN_SCALE_SWITCH)) || 1,
  }
}

/** What the main process says of a page from another server. This computer's page is known by its address. */
export function askAboutPage(shell: BridgeWorld, desktop: DesktopFacts) {
  const isSo = (channel: string) => !desktop.ownPage && readNow(shell, channel, yes) === true
  const homePage = isSo('home:page')
  const updateOffered = isSo('update:offered')
  const ownCloud = isSo('this-computer:page')
  return { ...desktop, homePage, updateOffered, ownCloud, updating: homePage && isSo('home:updating') }
}
