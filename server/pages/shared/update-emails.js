/** The question stands beside Settings, where the answer can be changed: what is said in one counts in the other. */
const said = new EventTarget()

/** Whether the person wants e-mails about updates, as `live` takes it. */
export const updateEmails = ({ updatesConsent, cloudAccount }) => ({
  state: () => updatesConsent.state().catch(() => ({ available: false, due: false })),
  onState(run) {
    const hear = ({ detail }) => run(detail)
    said.addEventListener('answer', hear)
    let known = null
    // Each account has an answer of its own.
    const off = cloudAccount.onState(({ status, account }) => {
      const now = status === 'connected' ? account?.id : undefined
      if (now !== known) updatesConsent.state().then(run, () => {})
      known = now
    })
    return () => {
      off()
      said.removeEventListener('answer', hear)
    }
  },
  async choose(status, email) {
    const detail = await updatesConsent.choose({ status, email })
    said.dispatchEvent(new CustomEvent('answer', { detail }))
  },
})

/** What the person fills in for a Yes: an account has its address. */
export const addressAsked = { email: { label: 'Your e-mail address', type: 'email' } }

export function sayYes(emails, { email }) {
  if (email === '') throw new Error('Where should they go?')
  if (email !== undefined && !/^\S+@\S+$/.test(email.trim())) throw new Error('That is no e-mail address.')
  return emails.choose('opted_in', email)
}
