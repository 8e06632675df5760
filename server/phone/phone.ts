import { existsSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { jsonFile } from '../../desktop/ground/json-file.ts'
import { writeProgram } from '../made-up-program.ts'

/** How a made-up phone is, and what was done to it. */
export interface PhoneState {
  readonly plugged: boolean
  readonly taps: readonly (readonly [x: number, y: number])[]
  readonly text: string
  /** All that its `input` command was given, the oldest first. */
  readonly heard: readonly string[]
}

const fresh: PhoneState = { plugged: true, taps: [], text: '', heard: [] }

/** A phone on the cable, kept in a folder. */
export function openPhone(folder: string) {
  const path = join(folder, 'phone.json')
  const file = jsonFile(path)
  const state = () => (existsSync(path) ? (file.read() as PhoneState) : fresh)
  return { state, change: (to: Partial<PhoneState>) => file.write({ ...state(), ...to }) }
}

/** As `openPhone`, with a program that speaks for it as the Android debug bridge would. */
export function plugInPhone(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const phone = openPhone(folder)
  phone.change({ plugged: true })
  return { ...phone, bridge: writeProgram(join(folder, 'adb'), new URL('bridge.ts', import.meta.url), folder) }
}
