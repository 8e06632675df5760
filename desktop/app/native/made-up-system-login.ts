import type { SystemLogin } from './system-login.ts'

/** A system's list of what starts at login. The app's usual entry has the name "app". */
export function createMadeUpSystemLogin() {
  const entries = new Map<string, { name: string; args: readonly string[]; enabled: boolean }>()
  const system: SystemLogin = {
    isOn: (args = []) => String(entries.get('app')?.args) === String(args),
    set(on, { name = 'app', args = [] } = {}) {
      if (on) entries.set(name, { name, args, enabled: true })
      else entries.delete(name)
    },
    entries: () => [...entries.values()],
    startedApp: () => true,
  }
  return { system, entries, names: () => [...entries.keys()] }
}
