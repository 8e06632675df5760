import type { Workspace } from '../workspace/workspace.ts'
import type { Deed } from './deeds.ts'
import type { LentComputers } from './lent-computers.ts'

type Operation = Parameters<LentComputers['ask']>[0]

/** What the built-in bot does on the person's computer, and says what came back. */
export function lentDeeds(computers: LentComputers, bots: Workspace['bots']): readonly Deed[] {
  const deed = (told: RegExp, operation: (...words: string[]) => Operation): Deed => ({
    told,
    async does({ bot }, ...words) {
      const { name = 'Zelk', color } = { ...bots.get(bot) }
      const by = { name, ...(typeof color === 'string' && { color }) }
      return { says: textOf(await computers.ask(operation(...words), by)) || 'Done.' }
    },
  })
  return [
    deed(/^read (\S+)$/i, (path) => ({ action: 'read_file', path })),
    deed(/^write (\S+) (.+)$/is, (path, content) => ({ action: 'write_file', path, content })),
    deed(/^run (.+)$/is, (command) => ({ action: 'run_command', command })),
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
