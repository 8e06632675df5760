import { appendFileSync, constants, existsSync, openSync, readSync, rmSync } from 'node:fs'
import { dirname } from 'node:path'
import { type Said, saidFile } from './talker.ts'

/**
 * Stands in for macOS's `open` and the recogniser that it starts: the same arguments, files and lines. What it hears is
 * what `talker.ts` was told.
 */
const [folder = '', ...args] = process.argv.slice(2)
const after = (name: string) => args[args.indexOf(name) + 1] ?? ''
const file = saidFile(folder)
const lifeline = openSync(after('--lifeline-file'), constants.O_RDONLY | constants.O_NONBLOCK)
let heard = ''

listen()
setInterval(listen, 20)

function listen() {
  if (!ownerLives()) {
    rmSync(dirname(after('--lifeline-file')), { recursive: true, force: true })
    process.exit(0)
  }
  if (existsSync(after('--stop-file'))) process.exit(0)
  const { text, holds } = file.read() as Said
  if (text !== heard) tell({ partial: true, text })
  heard = text
  if (holds && !existsSync(after('--finish-file'))) return
  tell({ partial: false, text })
  process.exit(0)
}

function tell(line: object) {
  appendFileSync(after('-o'), `${JSON.stringify(line)}\n`)
}

/** Nothing ever comes, but only a pipe that somebody holds open makes a reader wait. */
function ownerLives(): boolean {
  try {
    return readSync(lifeline, new Uint8Array(1)) > 0
  } catch {
    return true
  }
}
