import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { writeProgram } from '../made-up-program.ts'

/** What somebody has said since they pressed their key, and whether they still hold it. */
export interface Said {
  readonly text: string
  readonly holds: boolean
}

export const saidFile = (folder: string) => jsonFile(join(folder, 'said.json'))

/**
 * Somebody who holds a key and speaks, on a computer that has neither such a key nor a recogniser. The app finds both in
 * this folder, and follows the rules of a system that has them.
 */
export function openTalker(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const file = saidFile(folder)
  const say = (said: Said) => file.write(said)
  writeProgram(join(folder, 'open'), new URL('speech-helper.ts', import.meta.url), folder)
  const key = join(folder, 'key')
  appendFileSync(key, '')
  return {
    env: { KIV_TALK_STAND_IN: folder },
    press() {
      say({ text: '', holds: true })
      // One change for each press.
      appendFileSync(key, '.')
    },
    say: (text: string) => say({ text, holds: true }),
    letGo: () => say({ ...(file.read() as Said), holds: false }),
  }
}
