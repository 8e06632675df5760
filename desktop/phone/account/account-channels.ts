import type { Row } from '../../pages/senders/channel-rows.ts'
import type { Guard } from '../../pages/senders/local-origin.ts'
import type { CompanionAccountService } from './companion-account.ts'

/** What Settings ask of the account by which phones reach this computer. Each answers how it stands afterwards. */
export function accountChannels(guard: Guard, open: () => Promise<CompanionAccountService>): readonly Row[] {
  const answers: Readonly<Record<string, (account: CompanionAccountService, ...given: readonly unknown[]) => unknown>> =
    {
      state: (account) => account.state(),
      'request-code': (account, email) => account.requestCode(email),
      'verify-code': (account, email, code) => account.verifyCode(email, code),
      retry: (account) => account.retry(),
      prepare: (account) => account.prepare(),
      'sign-out': (account) => account.signOut(),
    }
  return Object.entries(answers).map(([name, answer]) => ({
    channel: `companion-account:${name}`,
    guard,
    answer: async (_from, ...given) => answer(await open(), ...given),
  }))
}
