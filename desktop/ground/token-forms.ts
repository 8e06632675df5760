/**
 * How the system's secrets begin, so that each is known for what it is: the app and the servers that it talks to agree
 * on these alone. Random characters follow.
 */
export const TOKEN_PREFIXES = {
  /** A signed-in window or program at a place. */
  session: 'kiv_session_',
  /** What a QR code carries to a place in place of a code to type. */
  pairing: 'kiv_pairing_',
  /** A phone or a computer that is paired with this one. */
  companion: 'kiv_companion_',
  /** A place whose bots may send work to another. */
  link: 'kiv_link_',
  /** A computer that is signed in to the hosted service. */
  device: 'kiv_device_',
  /** This computer's server, at the services that a sign-in includes. */
  research: 'kiv_research_',
  pages: 'kiv_pages_',
  /** This computer, at the service that makes phones reach it. */
  installation: 'kiv_installation_',
  /** A computer that is signed in with the person's organization. */
  organization: 'kiv_organization_',
  /** This computer's server, at the models of that organization. */
  models: 'kiv_models_',
} as const

/** 32 random bytes, as most of them end. */
const SECRET = '[A-Za-z0-9_-]{43}'
export const SESSION_TOKEN = new RegExp(`^${TOKEN_PREFIXES.session}[A-Za-z0-9_-]{8,256}$`)
export const PAIRING_TOKEN = new RegExp(`^${TOKEN_PREFIXES.pairing}${SECRET}$`)
export const COMPANION_TOKEN = new RegExp(`^${TOKEN_PREFIXES.companion}${SECRET}$`)
export const DEVICE_TOKEN = new RegExp(`^${TOKEN_PREFIXES.device}${SECRET}$`)
export const RESEARCH_TOKEN = new RegExp(`^${TOKEN_PREFIXES.research}${SECRET}$`)
export const PAGES_TOKEN = new RegExp(`^${TOKEN_PREFIXES.pages}${SECRET}$`)
export const ORGANIZATION_TOKEN = new RegExp(`^${TOKEN_PREFIXES.organization}${SECRET}$`)
export const MODELS_TOKEN = new RegExp(`^${TOKEN_PREFIXES.models}${SECRET}$`)
/** An organization whose own access ended, for now. Its portal, this app and its pages all say so by this word. */
export const ORGANIZATION_ENDED = 'organization-ended' as const
/** What a person can type in place of a pairing token: without the digits and letters that are easily taken for each other. */
export const PAIRING_CODE = /^[2-9A-HJ-NP-Z]{4}(-[2-9A-HJ-NP-Z]{4}){2}$/
export const INSTALLATION_CREDENTIAL = new RegExp(`^${TOKEN_PREFIXES.installation}[A-Za-z0-9_-]{22}\\.${SECRET}$`)
/** A person's sign-in at that service, which chooses its form. */
export const ACCOUNT_TOKEN = /^\S{20,8192}$/

/** What lets this computer serve its secure address. It goes through a file, as a line of its own. */
export function isConnectorToken(value: unknown): value is string {
  if (typeof value !== 'string' || /[\s\0]/.test(value)) return false
  const bytes = Buffer.byteLength(value)
  return bytes >= 40 && bytes <= 16_384
}
