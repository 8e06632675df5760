import type { JsonFile } from '../../ground/json-file.ts'
import type { LoginEntry } from './login-item.ts'
import { createLoginMarks, type SystemLogin } from './system-login.ts'

/** macOS keeps one entry for the app; a mark of ours tells whether it is lending's. */
export function createMacLoginEntry({ system, file }: { system: SystemLogin; file: JsonFile }): LoginEntry {
  const marks = createLoginMarks(file)
  const set = (on: boolean, { lending = false } = {}) => {
    system.set(on)
    marks.save('added', lending)
  }

  return {
    chosen: () => system.isOn() && !marks.has('added'),
    starts: () => system.isOn(),
    startedApp: system.startedApp,
    choose: (on) => set(on),
    follow(on) {
      const isOn = system.isOn()
      if (on) {
        if (!isOn) set(true, { lending: true })
      } else if (marks.has('added')) {
        // The person may have taken it out of the system's list.
        if (isOn) set(false)
        else marks.save('added', false)
      }
    },
    homeAdd() {
      set(true)
      return null
    },
    homeRelease({ lending }) {
      if (!system.isOn() || marks.has('added')) return
      if (lending) marks.save('added', true)
      else system.set(false)
    },
  }
}
