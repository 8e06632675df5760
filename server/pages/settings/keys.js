import { group, operation } from '../shared/controls.js'

const PROVIDERS = {
  openaiApiKey: 'OpenAI',
  anthropicApiKey: 'Anthropic',
  openrouterApiKey: 'OpenRouter',
  mistralApiKey: 'Mistral',
  groqApiKey: 'Groq',
  xaiApiKey: 'xAI',
}

export default ({ fwb }) => [
  group(
    'Providers',
    'Keys are kept encrypted on this computer. An empty one takes the saved key away.',
    operation('Save', ({ provider, key }) => fwb.setCredential(provider, key), {
      provider: { label: 'Provider', options: PROVIDERS },
      key: { label: 'Key', type: 'password' },
    }),
  ),
  group(
    'Saved keys',
    undefined,
    operation('Can any not be read?', () => fwb.credentialStore.unreadable()),
    operation('Start again without them…', () => fwb.credentialStore.reset()),
  ),
]
