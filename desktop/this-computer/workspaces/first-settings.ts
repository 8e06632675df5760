import { existsSync, linkSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** The first-run welcome that counts as seen. */
export const WELCOME_VERSION = 1
/** Keeps the first conversation free of notices and spotlights. */
const QUIET_HINT = 'met-chief-v1'
/** Keeps away the offer to move bots here, which would stand beside the word that they are safe in their Cloud. */
const NO_MOVE_POPUP = 'wyndle-move-2026-11'

/** The settings of a new workspace. A set-up for new users would look as if the person's bots were lost. */
const cleanWorkspaceConfig = (language?: string, at = new Date()) => ({
  ...(language && { language }),
  onboarding: {
    completedAt: at.toISOString(),
    version: WELCOME_VERSION,
    hintsSeen: [QUIET_HINT, NO_MOVE_POPUP],
  },
})

/** Makes a workspace's folder ready for its first server. Settings that are there already stay as they are. */
export function setUpFolder(dir: string, language?: string) {
  mkdirSync(dir, { recursive: true, mode: 0o700 })
  const path = join(dir, 'config.json')
  if (existsSync(path)) return

  // Written beside and then linked: nobody ever finds half a file, and none that appears meanwhile is replaced.
  const whole = `${path}.first.tmp`
  rmSync(whole, { force: true })
  try {
    writeFileSync(whole, JSON.stringify(cleanWorkspaceConfig(language)), { mode: 0o600, flush: true })
    linkSync(whole, path)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(whole, { force: true })
  }
}
