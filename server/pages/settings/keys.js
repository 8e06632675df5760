import { action, entry, group } from '../shared/controls.js'

const PROVIDERS = {
  openaiApiKey: 'OpenAI',
  anthropicApiKey: 'Anthropic',
  openrouterApiKey: 'OpenRouter',
  mistralApiKey: 'Mistral',
  groqApiKey: 'Groq',
  xaiApiKey: 'xAI',
}

export default async ({ fwb }) => {
  const isDamaged = await fwb.credentialStore.unreadable().catch(() => false)
  return [
    group(
      undefined,
      'With a key from one of these companies, your bots can use its AI.',
      entry(
        'Save a key',
        'Save',
        ({ provider, key }) => fwb.setCredential(provider, key).then(() => (key ? 'Saved.' : 'It is gone.')),
        {
          provider: { label: 'Company', options: PROVIDERS },
          key: { label: 'Key', type: 'password' },
        },
        { about: 'It stays on this computer, encrypted. Saved empty, the one before is gone.', main: true },
      ),
      isDamaged &&
        action('Some saved keys can’t be read', 'Start again without them…', () => fwb.credentialStore.reset()),
    ),
  ]
}
