import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { commandLine, desktopEntry } from '../../../platform/desktop-entry.ts'
import { replaceFile } from '../../ground/json-file.ts'
import { startCommandIn } from '../launch/start-command.js'
import { HIDDEN_START, isHiddenStart } from './hidden-start.ts'
import type { LoginEntry } from './login-item.ts'

/** Marks lending's file. One without it is the person's, and lending leaves it alone. */
const MARK = 'X-Marlzelk-Lending'
/** How the desktop's own settings turn a file off, which they leave there. */
const TURNED_OFF = /^\s*(Hidden\s*=\s*true|X-GNOME-Autostart-enabled\s*=\s*false)\s*$/m

/** On Linux the desktop starts what lies in the autostart folder: one file, which changes hands. */
export function createLinuxLoginEntry({
  home,
  args,
  env = process.env,
  command = startCommandIn(env),
}: {
  home: string
  /** This launch's own. */
  args: readonly string[]
  env?: NodeJS.ProcessEnv
  /** What starts the app: the program, then its arguments. */
  command?: readonly string[]
}): LoginEntry & { renew(): void } {
  const file = join(env.XDG_CONFIG_HOME || join(home, '.config'), 'autostart', 'marlzelk.desktop')
  const write = (owner: 'person' | 'lending') => replaceFile(file, autostartEntry(command, owner))
  const remove = () => rmSync(file, { force: true })
  const owner = () => {
    if (!existsSync(file)) return undefined
    return read(file).includes(`${MARK}=true`) ? 'lending' : 'person'
  }
  const isOff = () => TURNED_OFF.test(read(file))

  return {
    /**
     * A new version can lie in another place: the one before it would go on starting, or nothing at all. What somebody
     * changed by hand stays.
     */
    renew() {
      const by = owner()
      if (!by) return
      try {
        const [before, now] = [readFileSync(file, 'utf8'), autostartEntry(command, by)]
        if (before !== now && withoutCommand(before) === withoutCommand(now)) write(by)
      } catch {
        // The next launch tries again.
      }
    },
    chosen: () => owner() === 'person' && !isOff(),
    starts: () => owner() !== undefined && !isOff(),
    startedApp: () => isHiddenStart(args),
    choose(on) {
      if (on) write('person')
      else if (owner() === 'person') remove()
    },
    follow(on) {
      if (on && !owner()) write('lending')
      if (!on && owner() === 'lending') remove()
    },
    homeAdd() {
      const wasOff = isOff()
      write('person')
      return wasOff || null
    },
    homeRelease({ declined, lending }) {
      // Turned off since, it stays so: without a file, lending would add its own.
      if (owner() !== 'person' || isOff()) return
      if (declined) replaceFile(file, `${autostartEntry(command, 'person')}Hidden=true\n`)
      else if (lending) write('lending')
      else remove()
    },
  }
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

export const autostartEntry = (command: readonly string[], owner: 'person' | 'lending') =>
  desktopEntry({
    Name: 'Marlzelk',
    Exec: `${commandLine(command)} ${HIDDEN_START}`,
    NoDisplay: 'true',
    'X-GNOME-Autostart-enabled': 'true',
    [MARK]: owner === 'lending' ? 'true' : undefined,
  })

/** As the app writes it: one that somebody put another program before isn't ours. */
const withoutCommand = (entry: string) => entry.replace(/^Exec="?\/.*$/m, '')
