import { toldError } from '../../ground/full-disk.ts'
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
      const notSaved = Object(error).code === ENVIRONMENTS_SAVE_FAILED
      const body = notSaved ? t('native.dialog.updateServers.saveFailed') : toldError(error, t)
      await errorBox(t('native.dialog.updateServers.title'), body)
    }
  }
