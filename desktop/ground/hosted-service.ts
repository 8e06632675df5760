/** Where the hosted service answers. Names under .example reach nobody, so that no code or key can go astray. */
export const CLOUD_ORIGIN = 'https://cloud.marlzelk.example'
export const STAGING_CLOUD_ORIGIN = 'https://cloud-staging.marlzelk.example'
/** Lets phones reach this computer from anywhere. */
export const CONTROL_PLANE_ORIGIN = 'https://connect.marlzelk.example'
/** Its relays, at which phones and this computer meet: relay1, relay2 and so on. */
export const RELAY_ZONE = 'relays.marlzelk.example'
/** Under these, computers have their secure addresses. */
export const COMPANION_ZONES = ['computers.marlzelk.example']
/** Under these, Clouds are reached and their machines run. */
export const CLOUD_ZONES = ['clouds.marlzelk.example', 'machines.example']
/** Has the app's releases. */
export const RELEASES_HOST = 'releases.marlzelk.example'
