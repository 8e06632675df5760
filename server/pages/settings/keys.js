import { action, entry, fact, group, live, looked } from '../shared/controls.js'
import { ask } from '../shared/server.js'

const PROVIDERS = {
  openaiApiKey: 'OpenAI',
  anthropicApiKey: 'Anthropic',
  openrouterApiKey: 'OpenRouter',
  mistralApiKey: 'Mistral',
  groqApiKey: 'Groq',
  xaiApiKey: 'xAI',
}
const RUNS_ON = { key: 'Your own key', 'sign-in': 'Your sign-in', nothing: 'Nothing yet' }

export default async ({ fwb }) => {
  const isDamaged = await fwb.credentialStore.unreadable().catch(() => false)
  const save = (name, key) => fwb.setCredential(name, key).then(() => (key ? 'Saved.' : 'It is gone.'))
  const apps = looked(
    () => ask('GET /api/connected-apps'),
    () => appsNow,
  )
  const appsNow = live(
    apps,
    ({ runsOn }) => runsOn,
    (runsOn) => [fact('They run on', RUNS_ON[runsOn])],
  )
  async function saveForApps({ key }) {
    const said = await save('composioApiKey', key)
    apps.tell(await apps.state())
    return said
  }

  return [
    group(
      undefined,
      'With a key from one of these companies, your bots can use its AI.',
      entry(
        'Save a key',
        'Save',
        ({ provider, key }) => save(provider, key),
        {
          provider: { label: 'Company', options: PROVIDERS },
          key: { label: 'Key', type: 'password' },
        },
        { about: 'It stays on this computer, encrypted. Saved empty, the one before is gone.', main: true },
      ),
      isDamaged &&
        action('Some saved keys can’t be read', 'Start again without them…', () => fwb.credentialStore.reset()),
    ),
    group(
      'Connected apps',
      'Your bots can work in other apps of yours. You need no key for that once you are signed in.',
      appsNow,
      entry(
        'A key of your own',
        'Save',
        saveForApps,
        { key: { label: 'Key', type: 'password' } },
        { about: 'It counts instead of your sign-in. Saved empty, the one before is gone.' },
      ),
    ),
  ]
}
