import { PROVIDER_KEYS } from '../../ground/provider-keys.ts'
import { TOKEN_PREFIXES } from '../../ground/token-forms.ts'

/** What the server is told in its environment and nobody else should read, beside the providers' keys. */
const PRIVATE_VARIABLES = [
  'KIV_ANTHROPIC_API_URL',
  'KIV_HOSTED_MODEL_TOKEN',
  'KIV_HOSTED_MODELS',
  'OPENAI_COMPAT_URL',
  'KIV_BOAT_SIGN_IN',
  'KIV_COMPOSIO_BROKER_TOKEN',
  'KIV_CLOUD_BOAT_TOKEN',
  'KIV_CLOUD_VOICE_TOKEN',
  'KIV_CLOUD_DECIDER_TOKEN',
  'KIV_CLOUD_AI_TOKEN',
  'KIV_CLOUD_X_TOKEN',
  'KIV_CLOUD_HOSTING_TOKEN',
  'KIV_CLOUD_CONNECTED_APPS_GRANT',
  'KIV_BROWSER_CONNECTION',
  'KIV_USER_DATA',
  'KIV_BOAT_API',
]
const VARIABLES = [...PROVIDER_KEYS.map(({ variable }) => variable), ...PRIVATE_VARIABLES].join('|')

const SECRET_WORDS = [
  'api[_-]?key',
  'secret',
  'token',
  'password',
  'passwd',
  'authorization',
  'auth[_-]?token',
  'access[_-]?key',
  'private[_-]?key',
].join('|')

/** Keys that can be told by their look, wherever they stand. */
const TOKENS = [
  'sk-[\\w-]{16,}',
  'xai-[A-Za-z0-9]{16,}',
  'gsk_[A-Za-z0-9]{40,}',
  'ak_[\\w-]{16,}',
  'gh[pousr]_[A-Za-z0-9]{20,}',
  'github_pat_\\w{20,}',
  'xox[abposr]-[A-Za-z0-9-]{20,}',
  'A[KS]IA[A-Z0-9]{16}\\b',
  'AIza[\\w-]{30,}',
  'npm_[A-Za-z0-9]{20,}',
  'eyJ[\\w-]{10,}\\.[\\w-]{10,}\\.[\\w-]+',
  `(?:${Object.values(TOKEN_PREFIXES).join('|')})[^\\s;"',]+`,
].join('|')

/** JSON within JSON has its quotes escaped. */
const IS = String.raw`\\*["']?\s*[:=]\s*`
/** As the server's log shows an object's lists, over several lines too. */
const LIST = String.raw`\[[^\][]*\]`
/** A list; a quoted text, over several lines too; one that was cut off, to the end of its line; or a word. */
const VALUE = String.raw`(${LIST}|\\+"[^"]*"|"(?:\\[\s\S]|[^"\\])*"|'(?:\\[\s\S]|[^'\\])*'|["'].*|[^\s"',;)\]}]+)`

const masked = (value: string) => `«redacted ${value.replace(/^\\*["']|\\?["']$/g, '').length} chars»`
const maskValue = (whole: string, key: string, value: string) =>
  value.includes('«redacted') ? whole : `${key}=${masked(value)}`

const maskAddress = (address: string) =>
  address.replace(/[?#].*/, '?«redacted URL parameters»').replace(/^:\/\/[^/]*@/, '://«redacted credentials»@')

/** In this order: what is found by its name comes before what is found by its look. */
const masks: readonly ((text: string) => string)[] = [
  (text) => text.replace(/:\/\/[^\s"'<>]+/g, maskAddress),
  (text) => text.replace(new RegExp(`\\b(${VARIABLES})${IS}${VALUE}`, 'gi'), maskValue),
  (text) =>
    text.replace(new RegExp(String.raw`\b(authorization)${IS}(["']?[a-z][\w-]*\s+[\w.~+/=-]+["']?)`, 'gi'), maskValue),
  (text) =>
    text.replace(new RegExp(String.raw`\b(set-cookie|cookie)${IS}(${LIST}|"[^"\n]*"|'[^'\n]*'|.*)`, 'gi'), maskValue),
  (text) => text.replace(/\b(bearer\s+)([\w.~+/=-]{8,})/gi, (_, word, token) => word + masked(token)),
  (text) =>
    text.replace(
      /(-----BEGIN [A-Z ]*PRIVATE KEY-----)[\s\S]*?(-----END [A-Z ]*PRIVATE KEY-----|$)/g,
      '$1«redacted private key»$2',
    ),
  (text) => text.replace(new RegExp(`((?:${SECRET_WORDS})s?)${IS}${VALUE}`, 'gi'), maskValue),
  (text) => text.replace(new RegExp(`\\b(?:${TOKENS})`, 'g'), masked),
]

/** The text with only the length left of each secret, so that it can be shown to anybody. */
export const redactSecrets = (text: string) => masks.reduce((rest, mask) => mask(rest), text)
