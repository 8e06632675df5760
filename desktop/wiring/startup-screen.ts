import type { Picture } from '../../platform/pictures.ts'
import type { Shell } from '../../platform/shell.ts'
import type { LaunchState } from '../app/launch/launch-state.ts'
import { createStartupScreen, type StartupScreen } from '../app/main-window/startup-screen.ts'
import type { NativeWords } from '../ground/words/native-text.ts'
import type { LaunchStages } from '../presence/telemetry/launch-stages.ts'
import type { LaunchTimes } from '../presence/telemetry/launch-times.ts'

/** The startup screen, for as long as there is one. */
export function wireStartupScreen({
  shell: { windows, desk, life },
  launch,
  times,
  stages,
  icon,
  words,
}: {
  shell: Shell
  launch: LaunchState
  times: LaunchTimes
  stages: LaunchStages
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
        onReveal: (reason) => stages.reached('window_shown', { reason }),
        t: words.t,
        lang: words.language(),
      })
      times.mark('splashMade')
      shown.window.on('show', () => times.mark('splashShown'))
    },
  }
}
