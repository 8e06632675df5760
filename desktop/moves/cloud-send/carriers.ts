import { sendBot } from './bots.ts'
import { sendLogin, sendSecret } from './logins.ts'
import { sendMovedItem } from './moved-items.ts'
import { sendOnePassword } from './one-password.ts'
import type { Carriers } from './pass.ts'
import { sendSetting } from './settings.ts'
import { sendSkill } from './skills.ts'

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
