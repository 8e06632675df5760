import { join } from 'node:path'
import type { Clock } from '../clock.ts'
import type { Connection } from '../workspace/connections.ts'
import type { SharedFolders } from '../workspace/shared-folders.ts'
import { FULL_DISK_MS } from '../workspace/store.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { ComputerAsks, Need } from './computer-asks.ts'
import { type Deed, type DoneBy, failed } from './deeds.ts'
import type { LentComputers } from './lent-computers.ts'

type Operation = Parameters<LentComputers['ask']>[0]

const NEEDS: Partial<Record<Operation['action'], Need>> = { run_command: 'terminal', computer_call: 'screen' }
/** Each place keeps it for the person's computer from the beginning. */
const NOTES: NonNullable<Connection['server']> = {
  command: process.execPath,
  args: [join(import.meta.dirname, '../notes-server.ts')],
}
const WAITS = 'I can’t use your computer now. As soon as I can, I go on.'

/** What the built-in bot does on the person's computer, and says what came back. */
export function lentDeeds(
  computers: LentComputers,
  asks: ComputerAsks,
  { bots, chats, connections, store }: Pick<Workspace, 'bots' | 'chats' | 'connections' | 'store'>,
  copies: SharedFolders['lent'],
  clock: Clock,
): readonly Deed[] {
  const deed = (told: RegExp, operation: (by: DoneBy, ...words: string[]) => Operation): Deed => ({
    told,
    async does(asking, ...words) {
      const { bot, thread } = asking
      const { name = 'Zelk', color } = { ...bots.get(bot) }
      const by = { name, ...(typeof color === 'string' && { color }) }
      const asked = operation(asking, ...words)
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
      return {
        says: await work().catch((error) => {
          if (mayGoOn) return WAITS
          return inCopy(asked) ?? Promise.reject(error)
        }),
      }
    },
  })
  /** Of a lent folder, while no computer answers. */
  function inCopy({ action, path = '', content = '' }: Operation): string | undefined {
    if (action === 'read_file') return copies.read(path)
    return action === 'write_file' && copies.write(path, content) ? 'Your computer gets it when it is back.' : undefined
  }
  function say(thread: string, text: string) {
    const isKept = store.fits(() => {
      if (!chats.get(thread)) return
      chats.write(thread, { kind: 'text', role: 'bot', text })
      chats.mark(thread, { unread: true })
    })
    if (!isKept) clock.after(FULL_DISK_MS, () => say(thread, text))
  }
  const known = (name: string) => connections.get(`mcp:${name}`)?.server ?? (name === 'notes' ? NOTES : undefined)
  /** As it goes to the person's computer, for which it is kept here. */
  function mcpServer(name = '') {
    const server = known(name)
    if (!server) throw new Error(`I know no MCP server “${name}”.`)
    const { command, args = [], env = {}, url, type = 'http', headers = {} } = server
    return command ? { name, command, args, env } : { name, url, type, headers }
  }
  const callTool = deed(/^([a-z][\w-]*): (\S+)(?: (.+))?$/s, ({ bot, thread }, name, tool_name, query) => ({
    action: 'mcp_call',
    ...{ server: mcpServer(name), tool_name, arguments: { ...(query && { query }) } },
    caller: { botId: bot, threadId: thread },
  }))
  /** Whatever else has a colon. */
  const repeats = (name: string, ...words: readonly string[]) => ({
    says: `${name}: ${words.filter(Boolean).join(' ')}`,
  })
  return [
    deed(/^read (\S+)$/i, (_, path) => ({ action: 'read_file', path })),
    deed(/^write (\S+) (.+)$/is, (_, path, content) => ({ action: 'write_file', path, content })),
    deed(/^run (.+)$/is, (_, command) => ({ action: 'run_command', command })),
    // What the driver of its screen can do, such as: use type_text {"pid": 7, "window_id": 9, "text": "Hello"}
    deed(/^use (\w+)\s*(\{.*\})?$/is, (_, tool_name = '', asked = '{}') => ({
      action: 'computer_call',
      tool_name,
      arguments: JSON.parse(asked),
    })),
    deed(/^tools of ([a-z][\w-]*)$/i, (_, name) => ({ action: 'mcp_tools', server: mcpServer(name) })),
    {
      ...callTool,
      does: (by, name = '', ...words) => (known(name) ? callTool.does(by, name, ...words) : repeats(name, ...words)),
    },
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
