/** A key or token of one provider, by each name that it has on its way to the server. */
export interface ProviderKey {
  /** In the credential document, and in a request to save it. */
  readonly name: string
  /** In the server's configuration. */
  readonly section: string
  readonly field: string
  /** In the server's environment. */
  readonly variable: string
  /** A paired phone may set it. Never where the section also says to which address the key is sent. */
  readonly phone?: true
}

/** The provider keys that a person, or an older version, may have written into the server's configuration. */
export const WORKSPACE_CREDENTIALS: readonly ProviderKey[] = [
  { name: 'openaiApiKey', section: 'openai', field: 'key', variable: 'KIV_OPENAI_API_KEY', phone: true },
  { name: 'anthropicApiKey', section: 'anthropic', field: 'key', variable: 'KIV_ANTHROPIC_API_KEY', phone: true },
  { name: 'openrouterApiKey', section: 'openrouter', field: 'key', variable: 'KIV_OPENROUTER_API_KEY', phone: true },
  { name: 'mistralApiKey', section: 'mistral', field: 'key', variable: 'MISTRAL_API_KEY', phone: true },
  { name: 'minimaxApiKey', section: 'minimax', field: 'key', variable: 'KIV_MINIMAX_API_KEY' },
  { name: 'cerebrasApiKey', section: 'cerebras', field: 'key', variable: 'CEREBRAS_API_KEY', phone: true },
  { name: 'groqApiKey', section: 'groq', field: 'key', variable: 'KIV_GROQ_API_KEY', phone: true },
  {
    name: 'greenferenceApiKey',
    section: 'greenference',
    field: 'key',
    variable: 'KIV_GREENFERENCE_API_KEY',
    phone: true,
  },
  { name: 'rozodavApiKey', section: 'rozodav', field: 'key', variable: 'KIV_ROZODAV_API_KEY', phone: true },
  { name: 'metaApiKey', section: 'meta', field: 'key', variable: 'KIV_META_API_KEY', phone: true },
  { name: 'deepseekApiKey', section: 'deepseek', field: 'key', variable: 'KIV_DEEPSEEK_API_KEY' },
  { name: 'openaiCompatApiKey', section: 'openaiCompat', field: 'key', variable: 'OPENAI_COMPAT_API_KEY' },
  { name: 'xaiApiKey', section: 'xai', field: 'key', variable: 'XAI_API_KEY', phone: true },
  { name: 'boxToken', section: 'box', field: 'token', variable: 'BOX_TOKEN' },
  { name: 'ttsKey', section: 'tts', field: 'key', variable: 'KIV_TTS_KEY' },
  { name: 'fishAudioKey', section: 'tts', field: 'fishKey', variable: 'KIV_FISH_AUDIO_API_KEY' },
  { name: 'geminiTtsKey', section: 'tts', field: 'geminiKey', variable: 'KIV_GEMINI_API_KEY' },
  { name: 'cartesiaTtsKey', section: 'tts', field: 'cartesiaKey', variable: 'KIV_CARTESIA_API_KEY' },
  { name: 'jevApiKey', section: 'decider', field: 'key', variable: 'KIV_JEV_API_KEY' },
  { name: 'openrouterDeciderKey', section: 'decider', field: 'openrouterKey', variable: 'KIV_OPENROUTER_DECIDER_KEY' },
  { name: 'workersAiToken', section: 'decider', field: 'workersAiToken', variable: 'KIV_WORKERS_AI_TOKEN' },
  { name: 'customDeciderKey', section: 'decider', field: 'customKey', variable: 'KIV_CUSTOM_DECIDER_KEY' },
  { name: 'openaiImageApiKey', section: 'imageGen', field: 'key', variable: 'KIV_OPENAI_IMAGE_KEY' },
  { name: 'customImageApiKey', section: 'imageGen', field: 'customApiKey', variable: 'KIV_CUSTOM_IMAGE_KEY' },
  { name: 'geminiImageApiKey', section: 'imageGen', field: 'geminiKey', variable: 'KIV_GEMINI_IMAGE_KEY' },
  { name: 'openaiLiveKey', section: 'live', field: 'key', variable: 'KIV_OPENAI_LIVE_KEY' },
  { name: 'tregApiKey', section: 'treg', field: 'key', variable: 'KIV_TREG_KEY' },
  { name: 'postizApiKey', section: 'postiz', field: 'key', variable: 'KIV_POSTIZ_API_KEY' },
  { name: 'opencodeGoApiKey', section: 'opencodeGo', field: 'apiKey', variable: 'OPENCODE_API_KEY' },
]

/** The person's own key for connected apps. It leaves the server's configuration by rules of its own. */
export const CONNECTED_APPS_KEY: ProviderKey = {
  name: 'composioApiKey',
  section: 'composio',
  field: 'apiKey',
  variable: 'COMPOSIO_API_KEY',
}

/** Every key that can be saved. */
export const PROVIDER_KEYS: readonly ProviderKey[] = [...WORKSPACE_CREDENTIALS, CONNECTED_APPS_KEY]

const MOST_BYTES = 16_384

/**
 * Whether a server can be started with this text in its environment. One that is too long, or holds a NUL, would keep
 * every server from starting, so it never gets into the document.
 */
export const fitsEnvironment = (secret: string) => !secret.includes('\0') && Buffer.byteLength(secret) <= MOST_BYTES
