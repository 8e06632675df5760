import type { Picture } from '../../platform/pictures.ts'
import type { Shell } from '../../platform/shell.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import { createStartupScreen, type StartupScreen } from '../app/main-window/startup-screen.ts'
import type { NativeWords } from '../ground/words/native-text.ts'

/** The startup screen, for as long as there is one. */
export function wireStartupScreen({
  shell: { windows, desk, life },
  launch,
  icon,
  words,
}: {
  shell: Shell
  launch: LaunchState
  icon: Picture
  words: NativeWords
}) {
  let shown: StartupScreen | undefined

  return {
    current: () => shown,
    open() {
      shown = createStartupScreen({
        windows,
        icon,
        asking: desk.asking,
        isQuitting: () => launch.quitting,
        quit: life.quit,
        onFinished() {
          shown = undefined
        },
        onReveal() {},
        t: words.t,
        lang: words.language(),
      })
    },
  }
}
