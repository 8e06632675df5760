/** Tells a page that the processor draws it, so that it leaves out costly effects. */
export const SOFTWARE_RENDERING_ARG = '--kiv-software-rendering=1'

/** The origin of this computer's own pages. Without it every page would count as this computer's. */
export const LOCAL_ORIGIN_SWITCH = '--kiv-local-origin='
export const VERSION_SWITCH = '--kiv-app-version='
/** How many of the screen's pixels an unmagnified page has for one of its own. */
export const SCREEN_SCALE_SWITCH = '--kiv-screen-scale='
export const REMOTE_CLIENT_ARG = '--marlzelk-remote-client'
/** The installed app, with all that belongs to the hosted service and to organizations. */
export const COMPANY_DESKTOP_ARG = '--kiv-company-desktop=1'
/** A development launch, with the hosted account alone. */
export const CLOUD_DESKTOP_ARG = '--kiv-cloud-desktop=1'
