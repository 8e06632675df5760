import type { MoveManifest } from '../cloud-send/check/manifest.ts'
import { readAutomation } from './automations.ts'

type Listed = Pick<MoveManifest, 'items' | 'conversations' | 'automations'>

/** What a move brought, as the person counts it: only what both sides have. */
export function arrivedCounts(here: Listed, there: Listed) {
  const held = new Set(there.items.map(({ key }) => key))
  const threads = new Set(there.conversations.map(({ threadId }) => threadId))
  const automations = new Set(there.automations.map(({ key }) => key))
  const count = (...kinds: string[]) =>
    here.items.filter(({ key, kind }) => kinds.includes(kind) && held.has(key)).length
  return {
    bots: count('bot'),
    skills: count('skill', 'imported-skill', 'library-skill'),
    logins: count('login'),
    onePassword: count('1password') > 0,
    chats: here.conversations.filter(({ threadId }) => threads.has(threadId)).length,
    routines: here.automations.filter(({ key }) => readAutomation(key)?.kind === 'routine' && automations.has(key))
      .length,
  }
}
