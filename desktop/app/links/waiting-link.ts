import { takeLink } from './fixed-links.ts'

/** One of the fixed links. One that comes before the app can show anything waits for that, and opens once. */
export function createWaitingLink({
  link,
  waiting,
  reveal,
  open,
}: {
  link: string
  /** The launch brought it. */
  waiting: boolean
  /** Brings the app forward. */
  reveal: () => void
  /** Whether it opened. Whoever clicked the link has heard why not. */
  open: () => Promise<boolean>
}) {
  let [wanted, canOpen] = [waiting, false]

  async function deliver(): Promise<boolean> {
    if (!wanted || !canOpen) return false
    wanted = false
    return open().catch(() => false)
  }

  return {
    /** For the arguments of a later start. True when the link was among them. */
    take(commandLine: string[]): boolean {
      if (!takeLink(commandLine, link)) return false
      wanted = true
      reveal()
      void deliver()
      return true
    },
    /** From here on links open at once. Answers whether one did that had waited. */
    ready(): Promise<boolean> {
      canOpen = true
      return deliver()
    },
  }
}
