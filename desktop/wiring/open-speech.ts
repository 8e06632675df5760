import { join } from 'node:path'
import type { Shell } from '../../platform/shell.ts'
import { macosHelper } from '../talk/speech/macos-helper.ts'
import { createSpeech } from '../talk/speech/speech.ts'
import { windowsHelper } from '../talk/speech/windows-helper.ts'

const sources = join(import.meta.dirname, '../talk/resources')
const BUNDLE = 'Marlzelk Speech.app'

/** The recogniser of this system. */
export function openSpeech({
  shell: { life },
  env,
  system,
  standIn,
}: {
  shell: Shell
  env: NodeJS.ProcessEnv
  system: 'macos' | 'windows'
  standIn: string | undefined
}) {
  const temp = life.folder('temp')
  if (system === 'windows')
    return createSpeech({ startHelper: windowsHelper({ resources: sources, temp, systemRoot: env.SystemRoot }) })
  if (standIn) return createSpeech({ startHelper: macosHelper({ open: join(standIn, 'open'), bundle: BUNDLE, temp }) })
  const { packaged } = life.facts
  const bundle = join(packaged ? life.folder('resources') : sources, BUNDLE)
  async function build() {
    const { renewSpeechHelper } = await import('../talk/speech/build-speech-helper.ts')
    await renewSpeechHelper({ sources, bundle })
  }
  // To write in the installed app would break its seal.
  return createSpeech({ startHelper: macosHelper({ bundle, temp, ...(!packaged && { build }) }) })
}
