import { onFirstUse } from '../ground/first-use.ts'
import { reasonOf } from '../ground/steps.ts'
import type { OpenFilesSyncNeeds, openFilesSync } from './open-files-sync.ts'

/** Pages ask on `files:` and one of these. */
const VERBS = [
  ...(['state', 'pick', 'check', 'share', 'stop'] as const),
  ...(['deletes', 'locate', 'outputs', 'open', 'more-space'] as const),
]

/** Folders that go up to My Cloud, and its bots' work that comes down. All of it loads once the first window stands. */
export function wireFilesSync(needs: OpenFilesSyncNeeds) {
  const { shell, senders, log } = needs
  let opened: ReturnType<typeof openFilesSync> | undefined
  const { open } = onFirstUse(async () => {
    const { openFilesSync } = await import('./open-files-sync.ts')
    opened = openFilesSync(needs)
    return opened
  })

  for (const verb of VERBS) {
    const channel = `files:${verb}`
    shell.hub.answer(
      channel,
      senders.localWorkspaceOnly(channel, async (_, ...values) => {
        const answer: (...values: unknown[]) => unknown = (await open()).answers[verb]
        return answer(...values)
      }),
    )
  }

  return {
    start() {
      open()
        .then(({ start }) => start())
        .catch((error) => log(`files: ${reasonOf(error)}`))
    },
    accountChanged: () => opened?.accountChanged(),
    lentChanged: () => opened?.lentChanged(),
    waits: () => opened?.waits() === true,
    close: () => opened?.close(),
  }
}
