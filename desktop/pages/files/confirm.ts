import type { Desk, Question } from '../../../platform/desk.ts'
import type { AppWindow } from '../../../platform/windows.ts'

/** Asks over the main window. Only the first button says yes, and it is never the easy one; without a window it's a no. */
export const createConfirm =
  ({ desk, mainWindow }: { readonly desk: Desk; readonly mainWindow: () => AppWindow | undefined }) =>
  async (words: Pick<Question, 'message' | 'detail' | 'buttons'>): Promise<boolean> => {
    const window = mainWindow()
    if (!window) return false
    return (await desk.ask({ kind: 'warning', ...words, preferred: 1, cancel: 1 }, window)) === 0
  }
