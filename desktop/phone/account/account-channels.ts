import type { AreaAnswers } from '../../pages/senders/channel-rows.ts'
import type { CompanionAccountService } from './companion-account.ts'

/** What Settings ask of the account by which phones reach this computer. Each answers how it stands afterwards. */
export const accountChannels: AreaAnswers<CompanionAccountService> = {
  'companion-account:state': (account) => account.state(),
  'companion-account:request-code': (account, email) => account.requestCode(email),
  'companion-account:verify-code': (account, email, code) => account.verifyCode(email, code),
  'companion-account:retry': (account) => account.retry(),
  'companion-account:prepare': (account) => account.prepare(),
  'companion-account:sign-out': (account) => account.signOut(),
}
