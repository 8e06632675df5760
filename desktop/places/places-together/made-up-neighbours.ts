import type { BotClicks } from './clicks.ts'
import type { ChatSessions, OwnServers } from './listed-bots.ts'

/** What the list of this computer's and My Cloud's bots does without: it stands by itself. */

export const noServers: OwnServers = {
  on: () => false,
  look() {},
  again: async () => {},
  pin: () => undefined,
  letIn() {},
  places: () => null,
  isRead: () => false,
  place: () => null,
  proved: () => null,
  row: () => null,
  knows: () => false,
  isDropped: () => false,
  switchedOff() {},
  forget() {},
  close() {},
  settled: async () => {},
}
export const noSessions: ChatSessions = { ensure: async () => ({ ok: false }), close() {}, reconcile() {}, drop() {} }
export const noClicks: BotClicks = {
  waiting: () => false,
  opensCloud: () => false,
  drop() {},
  open: () => false,
  openInPlace: async () => ({ ok: false }),
  newBotChoice: async () => null,
  newBot: () => false,
  newBotInPlace: async () => null,
  newBotHeard() {},
}
