import { CLOUD_ORIGIN, STAGING_CLOUD_ORIGIN } from '../../ground/hosted-service.ts'

/** The hosted service that a launch talks to, and the names of what it keeps on this computer. */
interface CloudTarget {
  readonly origin: string
  readonly staging: boolean
  /** Whether a development build may use it. */
  readonly devSignIn: boolean
  /** The saved sign-in. */
  readonly file: string
  /** The sign-ins of the other accounts on this computer. */
  readonly saved: string
  /** Those accounts' places. */
  readonly places: string
  /** The saved places. */
  readonly environments: string
  /** The folder of Files' state. */
  readonly sync: string
  /** The name and colour picked for a Cloud that is being bought. */
  readonly look: string
  /** When sign-in codes were given. */
  readonly codes: string
}

/** Services never share a file, so that none ever reads or removes what belongs to another. */
export function cloudTarget(env: NodeJS.ProcessEnv = process.env): CloudTarget {
  const custom = customCloudOrigin(env.KIV_CLOUD_ORIGIN)
  if (env.KIV_CLOUD_STAGING === '1' || custom === STAGING_CLOUD_ORIGIN) return target(STAGING_CLOUD_ORIGIN, '-staging')
  return custom && custom !== CLOUD_ORIGIN ? target(custom, '-custom') : target(CLOUD_ORIGIN, '')
}

const target = (origin: string, copy: '' | '-staging' | '-custom'): CloudTarget => ({
  origin,
  staging: copy === '-staging',
  devSignIn: copy !== '-staging',
  file: `cloud-account${copy}.bin`,
  saved: `cloud-accounts${copy}.bin`,
  places: `account-places${copy}.json`,
  environments: `environments${copy}.json`,
  sync: `cloud-sync${copy}`,
  look: `cloud-home-look${copy}.json`,
  codes: `cloud-codes${copy}.json`,
})

/** Another running copy of the service, given by its bare https origin; null for anything else. */
function customCloudOrigin(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > 300 || !value.startsWith('https:')) return null
  return URL.parse(value)?.origin === value ? value : null
}

/** The address itself, if this launch may talk to it. Fails otherwise. */
export function cloudOrigin(value: string = CLOUD_ORIGIN, env: NodeJS.ProcessEnv = process.env): string {
  const known = [CLOUD_ORIGIN, STAGING_CLOUD_ORIGIN, customCloudOrigin(env.KIV_CLOUD_ORIGIN)]
  if (!known.includes(value)) throw new Error('Invalid Zelk Cloud address.')
  return value
}

/** Whether the hosted service's account can be used on this computer. */
export const cloudOnThisComputer = ({
  packaged,
  isRemoteClient,
  env,
}: {
  packaged: boolean
  isRemoteClient: () => boolean
  env: NodeJS.ProcessEnv
}) => !isRemoteClient() && (packaged || cloudTarget(env).devSignIn)
