import { randomBytes } from 'node:crypto'
import type { Store } from './store.ts'

interface SavedApp {
  readonly id: string
  readonly kind: 'notes' | 'clock'
  readonly name: string
  /** What the person wrote in it. */
  readonly text?: string
}

const SAMPLES = [
  { kind: 'notes', name: 'Note pad' },
  { kind: 'clock', name: 'Clock' },
] as const

/** The small apps that a person keeps. Each data folder begins with two, which are its own. */
export function createSavedApps(store: Store) {
  const apps = store.records<SavedApp>('saved-app')
  return {
    ...apps,
    all() {
      if (apps.all().length === 0)
        store.atOnce(() => {
          for (const sample of SAMPLES) apps.put({ id: `la_${randomBytes(12).toString('base64url')}`, ...sample })
        })
      return apps.all()
    },
  }
}
