import type { SendResult } from './outcome.ts'

/** What arrived at a Cloud in all. */
export interface SendCounts {
  readonly bots: number
  readonly updatedBots: number
  readonly skills: number
  readonly logins: number
  readonly settings: number
  readonly onePassword: boolean
  readonly chats: { readonly conversations: number; readonly messages: number }
}

/** What one send got across. Saved secrets are not added up. */
export interface SentCounts extends Omit<SendCounts, 'chats'> {
  readonly secrets?: number
  readonly chats: SendCounts['chats'] | null
}

export const NO_COUNTS: SendCounts = {
  bots: 0,
  updatedBots: 0,
  skills: 0,
  logins: 0,
  settings: 0,
  onePassword: false,
  chats: { conversations: 0, messages: 0 },
}

export const sentCounts = ({ bots, updatedBots, settings, secrets, chats, ...result }: SendResult): SentCounts => ({
  bots: bots.length,
  updatedBots: updatedBots.length,
  skills: result.skills,
  logins: result.logins,
  ...(secrets && { secrets }),
  onePassword: result.onePassword,
  settings: settings.length,
  chats: chats && { conversations: chats.conversations, messages: chats.messages },
})

export const addCounts = (total: SendCounts, sent: SentCounts): SendCounts => ({
  bots: total.bots + sent.bots,
  updatedBots: total.updatedBots + sent.updatedBots,
  skills: total.skills + sent.skills,
  logins: total.logins + sent.logins,
  settings: total.settings + sent.settings,
  onePassword: total.onePassword || sent.onePassword,
  chats: {
    conversations: total.chats.conversations + (sent.chats?.conversations ?? 0),
    messages: total.chats.messages + (sent.chats?.messages ?? 0),
  },
})
