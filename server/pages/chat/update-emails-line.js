import { live, operation } from '../shared/controls.js'
import { h } from '../shared/elements.js'
import { addressAsked, sayYes, updateEmails } from '../shared/update-emails.js'

/** Asks once whether the person wants e-mails about updates. */
export function updateEmailsLine(fwb) {
  const emails = updateEmails(fwb)
  const question = ({ due, signedIn }) =>
    due
      ? [
          h('p', {}, 'Would you like an e-mail when the app has something new?'),
          operation('Yes, please', (given) => sayYes(emails, given), signedIn ? {} : addressAsked),
          operation('No, thanks', () => emails.choose('declined')),
        ]
      : []
  const line = live(emails, ({ due, signedIn }) => ({ due, signedIn }), question)
  line.role = 'status'
  line.className = 'in-chats'
  return line
}
