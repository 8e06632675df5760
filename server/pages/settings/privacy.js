import { entry, group, live, toggle } from '../shared/controls.js'
import { addressAsked, sayYes, updateEmails } from '../shared/update-emails.js'

const NAME = 'E-mails about updates'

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
      live(emails, (state) => state, row),
    ),
  ]
}
