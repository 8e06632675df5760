import { sendAttachments } from '../chat-attachments.ts'
import type { Carriers } from '../pass.ts'
import { sendFiles } from './bot-files.ts'
import { sendBot } from './bots.ts'
import { sendChats } from './chats.ts'
import { sendConnections } from './connections/send-connections.ts'
import { sendConversationSettings } from './conversation-settings.ts'
import { sendLogin, sendSecret } from './logins.ts'
import { sendMemory } from './memory.ts'
import { sendMovedItem } from './moved-items.ts'
import { sendOnePassword } from './one-password.ts'
import { stampOwnLines } from './own-lines.ts'
import { sendSetting } from './settings.ts'
import { sendSkill } from './skills.ts'
import { countWaitingChats } from './waiting-chats.ts'

interface CarrierNeeds extends NonNullable<Parameters<typeof sendFiles>[1]> {
  /** Attachments of letters that are still to be sent, which follow the bots. The source's server knows nothing of those. */
  readonly unsent?: () => Promise<readonly string[]>
}

/** All that a send takes across. */
export const createCarriers = ({ unsent, ...files }: CarrierNeeds = {}): Carriers => ({
  rows: ITEM_CARRIERS,
  connections: (pass) => sendConnections(pass),
  memory: sendMemory,
  files: (pass) => sendFiles(pass, files),
  ...CHAT_CARRIERS,
  async chats(pass) {
    await CHAT_CARRIERS.chats(pass)
    if (pass.final && unsent) await sendAttachments(pass, await unsent())
  },
  conversationSettings: sendConversationSettings,
})

/** Conversations go row by row; then the Cloud hears which of its rows are the person's own. */
export const CHAT_CARRIERS: Pick<Carriers, 'chats' | 'chatsWaiting'> = {
  async chats(pass) {
    await sendChats(pass)
    if (pass.move) await stampOwnLines(pass)
  },
  chatsWaiting: countWaitingChats,
}

/** What takes each kind of item across. */
export const ITEM_CARRIERS: Carriers['rows'] = {
  'library-skill': sendMovedItem,
  'imported-skill': sendMovedItem,
  bot: sendBot,
  skill: sendSkill,
  setting: sendSetting,
  login: sendLogin,
  secret: sendSecret,
  '1password': sendOnePassword,
  routine: sendMovedItem,
  call: sendMovedItem,
  webhook: sendMovedItem,
  'app-event': sendMovedItem,
}
