import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import { answerRows } from '../pages/senders/channel-rows.ts'
import type { OpenFilesSyncNeeds } from './open-files-sync.ts'

const CHANNELS = [
  ...(['files:state', 'files:pick', 'files:check', 'files:share', 'files:stop', 'files:deletes'] as const),
  ...(['files:locate', 'files:outputs', 'files:open', 'files:more-space'] as const),
]

/** Folders that go up to My Cloud, and its bots' work that comes down. All of it loads once the first window stands. */
export function wireFilesSync(needs: OpenFilesSyncNeeds) {
  const { shell, senders, log } = needs
  const { open, opened } = onFirstUse(async () => {
    const { openFilesSync } = await import('./open-files-sync.ts')
    return openFilesSync(needs)
  })

  answerRows(
    shell.hub,
    CHANNELS.map((channel) => ({
      channel,
      guard: senders.localWorkspaceOnly,
      async answer(_, ...values) {
        const answer: (...values: unknown[]) => unknown = (await open()).answers[channel]
        return answer(...values)
      },
    })),
  )

  return {
    start() {
      open()
        .then(({ start }) => start())
        .catch((error) => log(`files: ${reasonOf(error)}`))
    },
    accountChanged: () => opened()?.accountChanged(),
    lentChanged: () => opened()?.lentChanged(),
    waits: () => opened()?.waits() === true,
    close: () => opened()?.close(),
  }
}
