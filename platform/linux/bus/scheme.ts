import { mkdirSync, readFileSync, realpathSync, renameSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { commandLine, desktopEntry } from '../../desktop-entry.ts'

/** Makes the app known to the desktop as the one that opens links of its own. */
export function createSchemes({
  entry,
  name,
  icon,
  command,
  env,
  log,
}: {
  /** The desktop entry's name, which is also the class of the app's windows. */
  entry: string
  name: string
  icon: string
  /** What starts this app: the program, then its arguments. */
  command: readonly string[]
  env: NodeJS.ProcessEnv
  log: (line: string) => void
}) {
  const data = env.XDG_DATA_HOME || join(homedir(), '.local/share')
  const config = env.XDG_CONFIG_HOME || join(homedir(), '.config')

  return {
    claimScheme(scheme: string): boolean {
      const type = `x-scheme-handler/${scheme}`
      try {
        replace(join(data, 'applications', `${entry}.desktop`), () => entryFor(type))
        replace(join(config, 'mimeapps.list'), (text) => withDefault(text, type, `${entry}.desktop`))
        return true
      } catch (error) {
        log(`links of ${scheme}: are not ours: ${(error as Error).message}`)
        return false
      }
    },
  }

  function entryFor(type: string) {
    return desktopEntry({
      Name: name,
      Exec: `${commandLine(command)} %u`,
      Icon: icon,
      Terminal: 'false',
      StartupWMClass: entry,
      MimeType: `${type};`,
    })
  }
}

const section = '[Default Applications]'

/** The person's list of default programs with this one entry set; all other lines stay as they are. */
function withDefault(text: string, type: string, program: string) {
  const lines = text.split('\n')
  const start = lines.findIndex((line) => line.trim() === section)
  const line = `${type}=${program}`
  if (start < 0) return `${text}${text && !text.endsWith('\n') ? '\n' : ''}${section}\n${line}\n`
  const after = lines.findIndex((other, at) => at > start && other.startsWith('['))
  const end = after < 0 ? lines.length : after
  const known = lines.findIndex((other, at) => at > start && at < end && other.split('=')[0]?.trim() === type)
  if (known < 0) lines.splice(start + 1, 0, line)
  else if (lines[known]?.split('=')[1]?.split(';')[0]?.trim() !== program) lines[known] = line
  return lines.join('\n')
}

/** Writes a file whole, and only when its text changes. A linked file stays linked. */
function replace(path: string, change: (text: string) => string) {
  const old = read(path)
  const text = change(old ?? '')
  if (text === old) return
  const file = old === undefined ? path : realpathSync(path)
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  // Nobody else may say what a link starts, even where a session lets everybody write to new files.
  writeFileSync(`${file}.new`, text, { flush: true, mode: 0o644 })
  renameSync(`${file}.new`, file)
}

function read(path: string) {
  try {
    return readFileSync(path, 'utf8')
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}
