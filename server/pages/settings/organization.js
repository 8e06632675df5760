import { action, entry, fact, group, live, looked } from '../shared/controls.js'
import { h, hears, own } from '../shared/elements.js'
import { keepIfRoom } from '../shared/if-room.js'
import { ask } from '../shared/server.js'
import { whileBrowserAsks } from '../shared/sign-in.js'
import { backups } from './backups.js'

/** Why it is as it is, by the desktop's codes. */
const REASONS = {
  clearFailed: 'The saved sign-in couldn’t be removed. Unlock your keyring and sign out once more.',
  disconnected: 'You are signed out here.',
  runtimeRunning: 'Close the app and open it again, so that no bot goes on with the organization’s models.',
  portalUnreachable: 'The organization couldn’t be told: ask there that this computer is taken off the list.',
  confirmStopped: 'Close the app and open it again, so that no bot goes on with the organization’s models.',
  expired: 'It had run out. Your own bots and keys are as they were.',
  accessEnded: 'The organization ended it, or asks you anew. Your own bots and keys are as they were.',
  codeExpired: 'Nobody approved this computer in time.',
  denied: 'This computer wasn’t approved.',
  completeFailed: 'That didn’t work. Look at the address, and start again.',
  removed: 'The saved sign-in couldn’t be read any more. Sign in again.',
  startFailed: 'Nobody signs in at this address, it can’t be reached now, or no browser opened.',
}
const WHOLE_ADDRESS = 'Type the whole address and nothing more, as in https://portal.example.com.'
const ENDED = 'organization-ended'

/** What the desktop knows only while it reaches the portal: the page shows it until the person leaves the organization. */
const KEPT = 'organization'
const kept = () => JSON.parse(localStorage.getItem(KEPT) ?? '{}')
const keep = (news) => keepIfRoom(KEPT, JSON.stringify({ ...kept(), ...news }))

/** What stands for a status whose reason changes what the person can do. */
const BY_REASON = { restoreFailed: 'locked', clearFailed: 'stuck' }

const ofOrganization = ({
  status,
  messageCodes = [],
  notice,
  enrollment,
  organization,
  email,
  branding,
  providers,
}) => {
  if (organization) keep({ name: organization.name, logo: branding?.logo, email })
  if (enrollment) keep({ address: new URL(enrollment.verificationUri).origin })
  if (status === 'signed-out') keep({ name: undefined, logo: undefined, email: undefined })
  return {
    status: BY_REASON[messageCodes[0]] ?? status,
    reasons: messageCodes.map((code) => REASONS[code]).filter(Boolean),
    notice,
    code: enrollment?.userCode,
    models: providers?.flatMap((provider) => (provider.configured ? provider.models : [])),
    ...kept(),
  }
}

/** This computer's sign-in with the person's organization. */
export default ({ fwb }) => {
  const { organization } = fwb
  organization.settingsOpened()
  function begin({ address }) {
    // If nobody answers there, it only needs mending.
    keep({ address })
    return organization.begin({ portalOrigin: address }).then(
      () => '',
      ({ message }) => {
        throw new Error(message.includes('exact HTTPS address') ? WHOLE_ADDRESS : message)
      },
    )
  }
  const again = () => action('Try now', 'Try again', () => organization.refresh().then(() => ''))
  const news = () =>
    action('What your organization has changed', 'Look now', () =>
      organization.refresh().then(() => 'You have all of it.'),
    )
  const who = ({ name, logo, email }, about = email) => {
    const title = h(
      'span',
      { class: 'organization' },
      logo && h('img', { src: logo, alt: '' }),
      own(name ?? 'Your organization'),
    )
    return action(title, 'Sign out', () => organization.disconnect().then(() => ''), { about })
  }

  const said = ({ reasons }) => reasons.map((reason) => fact(reason))

  const states = {
    'signed-out': ({ notice, address, ...now }) => [
      ...said(now),
      notice === ENDED && fact('This organization has no access to its portal now', '', 'Ask there when it is back.'),
      entry(
        'Sign in with your organization',
        'Sign in',
        begin,
        {
          address: { label: 'The address of its portal', value: address, placeholder: 'https://…' },
        },
        { about: 'Your organization tells you the address.', main: true },
      ),
    ],
    connecting: ({ code }) => whileBrowserAsks(code, organization.reopen, organization.cancelEnrollment),
    // The keyboard goes to the last button, which does the least.
    connected: (now) => [who(now), models(now), news()],
    unavailable: (now) => [who(now), fact('Its portal doesn’t answer', 'The app keeps trying'), again()],
    [ENDED]: (now) => [who(now), fact('It has no access to its own portal now', 'The app keeps looking')],
    locked: (now) => [
      who(now),
      fact('Your sign-in can’t be read now', 'The app keeps trying', 'Unlock your keyring, and it is back.'),
    ],
    stuck: (now) => [who(now), ...said(now)],
    'reauth-required': (now) => [
      who(now, 'Your sign-in has ended'),
      ...said(now),
      now.address &&
        action(
          'Be with your organization again',
          'Sign in again',
          () => organization.disconnect().then(() => begin(now)),
          {
            main: true,
          },
        ),
    ],
  }
  return [
    group(
      undefined,
      'Your organization can give your bots its models, and say what they may do on this computer.',
      live(organization, ofOrganization, (now) => states[now.status](now)),
    ),
    atServer(organization),
    backups(fwb),
  ]
}

const models = ({ models }) => models?.length > 0 && fact('Its models', models.join(', '))

/** What this computer's server has of it. */
function atServer(organization) {
  const known = looked(
    () => ask('GET /api/organization'),
    () => all,
  )
  const readAgain = async () => known.tell(await known.state())
  const all = h('div', {}, packages(known, readAgain), rules(known))
  hears(all, organization.onState, readAgain)
  return all
}

/** A group that is there only while it has rows. */
function unlessEmpty(title, about, known, pick, draw) {
  const rows = live(known, pick, (picked) => {
    const drawn = picked ? draw(picked).filter(Boolean) : []
    shown.hidden = drawn.length === 0
    return drawn
  })
  const shown = group(title, about, rows)
  shown.hidden = true
  return shown
}

const rules = (known) =>
  unlessEmpty(
    'What it asks of this computer',
    undefined,
    known,
    (now) => now.rules,
    ({ companyModelsOnly, remoteAccess }) => [
      fact('Your bots use', companyModelsOnly ? 'Its models alone' : 'Its models and yours'),
      fact('Reaching this computer from elsewhere', remoteAccess ? 'Allowed' : 'Not allowed'),
    ],
  )

const packages = (known, readAgain) =>
  unlessEmpty(
    'Its packages',
    'Bots that your organization has made for its people.',
    known,
    (now) => now.packages,
    (all) =>
      all.map(({ id, name, tagline, state }) => {
        if (state === 'here') return fact(own(name), 'Here', tagline)
        if (state === 'choice')
          return action(own(name), 'Add', () => ask(`POST /api/organization/packages/${id}`).then(readAgain), {
            about: tagline,
          })
        return fact(own(name), 'On its way', tagline)
      }),
  )
