import { entry, group, live, toggle } from '../shared/controls.js'
import { ask } from '../shared/server.js'
import { addressAsked, sayYes, updateEmails } from '../shared/update-emails.js'
import { learningService } from './learning-service.js'

const NAME = 'E-mails about updates'

/** A switch in this computer's settings, which its server keeps. */
const kept = (field, usual) => ({
  read: async () => (await ask('GET /api/config')).privacy?.[field] ?? usual,
  change: async (on) => void (await ask('PATCH /api/config', { privacy: { [field]: on } })),
})

export default ({ fwb }) => {
  const emails = updateEmails(fwb)
  function row({ available, status, signedIn, email }) {
    if (!available) return []
    const isOn = status === 'opted_in'
    if (!isOn && !signedIn) return [entry(NAME, 'Turn on', (given) => sayYes(emails, given), addressAsked)]
    return [
      toggle(NAME, {
        about: email && `They go to ${email}.`,
        read: () => isOn,
        change: (on) => emails.choose(on ? 'opted_in' : 'withdrawn'),
      }),
    ]
  }

  return [
    group(
      undefined,
      undefined,
      toggle('Tell the makers how the app is used', {
        read: () => fwb.desktopAnalytics.enabled(),
        change: (on) => fwb.desktopAnalytics.set(on),
      }),
      toggle('Count the days on which the app is open', {
        about: 'Once a day, the makers hear its version, your system and a random number.',
        ...kept('dailyCheckin', true),
      }),
      live(emails, (state) => state, row),
    ),
    learningService(fwb),
    group(
      undefined,
      undefined,
      toggle('Off the grid', {
        about: 'The makers hear nothing, whatever is on above. Your account and updates go on.',
        ...kept('offTheGrid', false),
      }),
    ),
  ]
}
