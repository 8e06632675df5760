import { ENVIRONMENTS_SAVE_FAILED } from '../../ground/saved-places/environments.ts'
import type { NativeText } from '../../ground/words/native-text.ts'

export type RunMenuAction = (action: () => unknown) => Promise<void>

/** Runs what a menu's item asks for. A failure is told to the person, and the menu stays usable. */
export const createMenuAction =
  ({ errorBox, t }: { errorBox: (title: string, body: string) => Promise<unknown>; t: NativeText }): RunMenuAction =>
  async (action) => {
    try {
      await action()
    } catch (error) {
      const { code, message } = error as Error & { code?: string }
      const notSaved = code === ENVIRONMENTS_SAVE_FAILED
      const body = notSaved ? t('native.dialog.updateServers.saveFailed') : message
      await errorBox(t('native.dialog.updateServers.title'), body)
    }
  }
