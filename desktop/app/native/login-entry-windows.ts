import type { JsonFile } from '../../ground/json-file.ts'
import { HIDDEN_START, isHiddenStart } from './hidden-start.ts'
import type { LoginEntry } from './login-item.ts'
import { createLoginMarks, type SystemLogin } from './system-login.ts'

const hidden = [HIDDEN_START]
const chosenEntry = { name: 'Marlzelk at login', args: hidden }

/** Windows keeps an entry for each name: the usual one is lending's, the person's has a name of its own. */
export function createWindowsLoginEntry({
  system,
  file,
  args,
}: {
  system: SystemLogin
  file: JsonFile
  /** This launch's own. */
  args: readonly string[]
}): LoginEntry {
  const marks = createLoginMarks(file)
  const starting = () => system.entries().filter(({ enabled }) => enabled)
  const choose = (on: boolean) => {
    if (on) system.set(true, chosenEntry)
    else for (const { name, args = [] } of starting()) system.set(false, { name, args })
    marks.save('declined', !on)
  }
  const follow = (on: boolean) => {
    if (on && marks.has('declined')) return
    if (system.isOn(hidden) !== on) system.set(on, { args: hidden })
  }

  return {
    // To the person it is one switch, whoever turned it on.
    chosen: () => starting().length > 0,
    starts: () => starting().length > 0,
    startedApp: () => isHiddenStart(args),
    choose,
    follow,
    homeAdd() {
      const declined = marks.has('declined')
      choose(true)
      return declined
    },
    homeRelease({ declined, lending }) {
      system.set(false, chosenEntry)
      if (typeof declined === 'boolean') marks.save('declined', declined)
      if (lending) follow(true)
    },
  }
}
