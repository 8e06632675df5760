import type { Workspace } from '../workspace/workspace.ts'
import type { ComputerAsks, Need } from './computer-asks.ts'
import { type Deed, failed } from './deeds.ts'
import type { LentComputers } from './lent-computers.ts'

type Operation = Parameters<LentComputers['ask']>[0]

const NEEDS: Partial<Record<Operation['action'], Need>> = { run_command: 'terminal', computer_call: 'screen' }
const WAITS = 'I can’t use your computer now. As soon as you turn it on, I go on.'

/** What the built-in bot does on the person's computer, and says what came back. */
export function lentDeeds(
  computers: LentComputers,
  asks: ComputerAsks,
  { bots, chats }: Pick<Workspace, 'bots' | 'chats'>,
): readonly Deed[] {
  const deed = (told: RegExp, operation: (...words: string[]) => Operation): Deed => ({
    told,
    async does({ bot, thread }, ...words) {
      const { name = 'Zelk', color } = { ...bots.get(bot) }
      const by = { name, ...(typeof color === 'string' && { color }) }
      const asked = operation(...words)
      const work = async () => textOf(await computers.ask(asked, by)) || 'Done.'
      const mayGoOn = asks.trying({
        ...{ thread, bot: name },
        need: NEEDS[asked.action] ?? 'folders',
        why: asked.command ?? asked.path ?? asked.tool_name ?? '',
        goOn: () =>
          void work()
            .catch(failed)
            .then((text) => say(thread, text)),
      })
      return { says: await work().catch((error) => (mayGoOn ? WAITS : Promise.reject(error))) }
    },
  })
  function say(thread: string, text: string) {
    if (!chats.get(thread)) return
    chats.write(thread, { kind: 'text', role: 'bot', text })
    chats.mark(thread, { unread: true })
  }
  return [
    deed(/^read (\S+)$/i, (path) => ({ action: 'read_file', path })),
    deed(/^write (\S+) (.+)$/is, (path, content) => ({ action: 'write_file', path, content })),
    deed(/^run (.+)$/is, (command) => ({ action: 'run_command', command })),
    // What the driver of its screen can do, such as: use type_text {"pid": 7, "window_id": 9, "text": "Hello"}
    deed(/^use (\w+)\s*(\{.*\})?$/is, (tool_name = '', asked = '{}') => ({
      action: 'computer_call',
      tool_name,
      arguments: JSON.parse(asked),
    })),
  ]
}

/** Of a file that was read, its text alone, and what a command printed. */
function textOf(said: string): string {
  try {
    const { content, output = content } = Object(JSON.parse(said))
    return typeof output === 'string' ? output : said
  } catch {
    return said
  }
}
