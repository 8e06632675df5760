import { action, attempt, entry, fact, group, live, looked } from '../shared/controls.js'
import { closesForAMoment } from '../shared/moment.js'
import { ask } from '../shared/server.js'

/** By their sections in the server's settings. */
const COMPANIES = {
  openai: 'OpenAI',
  anthropic: 'Anthropic',
  openrouter: 'OpenRouter',
  mistral: 'Mistral',
  groq: 'Groq',
  xai: 'xAI',
  cerebras: 'Cerebras',
  greenference: 'Greenference',
  meta: 'Meta',
  rozodav: 'Rozodav',
}
const NO_ANSWER = 'This computer’s server didn’t answer in time. Please try again.'
/** What the desktop says of it and of the keyring, for the person. */
const NOT_SAVED = {
  'The embedded bot server is unavailable': NO_ANSWER,
  'The operation was aborted due to timeout': NO_ANSWER,
  'The operating-system credential store is unavailable':
    'Your system’s keyring isn’t there, which keeps keys safe. Start it, then try again.',
  'The operating-system credential store could not be read this launch':
    'Your saved keys can’t be read now, and none can be added to them. Unlock your keyring, or start again without them.',
}
const RUNS_ON = { 'sign-in': 'Your sign-in', nothing: 'Nothing yet' }

async function setKey({ setCredential }, credential, key) {
  const { trouble } = await attempt(() => setCredential(credential, key))
  if (trouble) throw new Error(NOT_SAVED[trouble] ?? trouble)
}

/** The app itself asks first, and says why it couldn't. */
async function withoutKeys({ credentialStore }) {
  const outcome = await credentialStore.reset()
  if (outcome === 'reset') closesForAMoment('One moment', 'The app closes and opens again.')
  return outcome === 'readable' ? 'They can be read again.' : ''
}

/** Which keys there are. What they are, no page learns. */
const saved = async () =>
  (await ask('GET /api/cloud-connections')).connections.flatMap(({ kind, for: [section] = [] }) =>
    kind === 'key' && COMPANIES[section] ? section : [],
  )

export default async ({ fwb }) => {
  const isDamaged = await fwb.credentialStore.unreadable().catch(() => false)
  function saver(source) {
    let last
    return async (credential, key) => {
      // A second click finds the field empty: what the first one did still stands.
      if (!key.trim() && credential === last) return 'Saved.'
      if (!key.trim()) throw new Error('Paste the key first.')
      await setKey(fwb, credential, key)
      source.tell(await source.state())
      last = credential
      return 'Saved.'
    }
  }
  const remove = (title, credential, source, whose = title) =>
    action(title, 'Remove…', async () => {
      if (!(await fwb.confirm(`Remove your key for ${whose}? The app can’t bring it back.`))) return ''
      await setKey(fwb, credential, '')
      source.tell(await source.state())
      return ''
    })

  const keys = looked(saved, () => keysNow)
  const keysNow = live(
    keys,
    (sections) => sections,
    (sections) => sections.map((section) => remove(COMPANIES[section], `${section}ApiKey`, keys)),
  )
  const apps = looked(
    () => ask('GET /api/connected-apps'),
    () => appsNow,
  )
  const appsNow = live(
    apps,
    ({ runsOn }) => runsOn,
    (runsOn) => [
      runsOn === 'key'
        ? remove('They run on your own key', 'composioApiKey', apps, 'connected apps')
        : fact('They run on', RUNS_ON[runsOn]),
    ],
  )

  const [saveKey, saveForApps] = [saver(keys), saver(apps)]
  return [
    group(
      undefined,
      'With a key from one of these companies, your bots can use its AI.',
      keysNow,
      entry(
        'Add a key',
        'Save',
        ({ company, key }) => saveKey(`${company}ApiKey`, key),
        {
          company: { label: 'Company', options: COMPANIES },
          key: { label: 'Key', type: 'password' },
        },
        { about: 'It stays on this computer, encrypted. A new one takes the place of the one before.', main: true },
      ),
      isDamaged && action('Some saved keys can’t be read', 'Start again without them…', () => withoutKeys(fwb)),
    ),
    group(
      'Connected apps',
      'Your bots can work in other apps of yours. You need no key for that once you are signed in.',
      appsNow,
      entry(
        'A key of your own from Composio',
        'Save',
        ({ key }) => saveForApps('composioApiKey', key),
        { key: { label: 'Key', type: 'password' } },
        { about: 'The apps then run on it, not on your sign-in.' },
      ),
    ),
  ]
}
