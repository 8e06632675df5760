import { type Clock, realClock } from '../../ground/clock.ts'
import { succeeds } from '../../ground/steps.ts'

const DIALOG_GRACE_MS = 1_000
export const DIALOG_HOLDS = 'A JavaScript dialog is open on the page; it holds this until it is answered.'

/** Who answers a command: while a dialog is open, the page itself answers none. */
type Kind = 'browser' | 'screencast' | 'input' | 'page' | 'other'
const KINDS: readonly (readonly [RegExp, Kind])[] = [
  [
    /^Page\.(handleJavaScriptDialog|getNavigationHistory|navigate|reload|navigateToHistoryEntry|close|bringToFront)$/,
    'browser',
  ],
  [/^(Fetch|Target|Browser)\./, 'browser'],
  [/^Page\.(startScreencast|stopScreencast|screencastFrameAck)$/, 'screencast'],
  [/^Input\./, 'input'],
  [/^Runtime\.(evaluate|callFunctionOn|awaitPromise|getProperties)$/, 'page'],
  [/^DOM\.(?!(enable|disable)$)/, 'page'],
  [/^Accessibility\.(getFullAXTree|getPartialAXTree|queryAXTree)$/, 'page'],
  [/^Page\.(getLayoutMetrics|captureScreenshot)$/, 'page'],
]
export const underDialogKind = (method: string): Kind => KINDS.find(([methods]) => methods.test(method))?.[1] ?? 'other'

interface Pending {
  readonly kind: Kind
  readonly answer: PromiseWithResolvers<object>
  stopTimer(): void
}

/**
 * Keeps a page's dialog from holding up its program: what the page can't answer until then is settled at once, so that
 * nothing stands in front of the dialog's own answer.
 */
export function createDialogGate({
  apply,
  changed = () => {},
  clock = realClock,
}: {
  /** Sends the page a command of the gate's own. */
  apply: (method: string, params: object) => Promise<unknown>
  /** A dialog has opened or closed. */
  changed?: () => void
  clock?: Clock
}) {
  const pending = new Set<Pending>()
  let open = false
  let leaving = 0
  /** The pictures that the program wants once the dialog is over, or none any more. */
  let wanted: { readonly method: string; readonly params: object } | undefined

  return {
    open: () => open,
    opened(type?: unknown) {
      open = true
      for (const command of pending) settleUnder(command)
      // Whether a page may be left at all is for its program to say.
      if (leaving && type !== 'beforeunload') void dismiss()
      changed()
    },
    closed,
    /** Runs what takes the page away. A script can ask one thing after another until then: each is dismissed. */
    async leave(run: () => Promise<object>): Promise<object> {
      leaving += 1
      try {
        if (open) await dismiss()
        return await run()
      } finally {
        leaving -= 1
      }
    },
    async run(method: string, params: object, send: () => Promise<object>): Promise<object> {
      const kind = underDialogKind(method)
      if (kind === 'browser') return send()
      if (open && kind === 'screencast') {
        if (method !== 'Page.screencastFrameAck') wanted = { method, params }
        return {}
      }
      if (open && kind !== 'other') throw new Error(DIALOG_HOLDS)

      const command: Pending = { kind, answer: Promise.withResolvers(), stopTimer() {} }
      const { promise, resolve, reject } = command.answer
      pending.add(command)
      send().then(resolve, reject)
      if (open) settleUnder(command)
      try {
        return await promise
      } finally {
        pending.delete(command)
        command.stopTimer()
      }
    },
  }

  function closed() {
    open = false
    for (const { stopTimer } of pending) stopTimer()
    if (wanted) void succeeds(apply(wanted.method, wanted.params))
    wanted = undefined
    changed()
  }

  async function dismiss() {
    // The page that asked can be gone by now, and nobody says that its dialog is.
    if (!(await succeeds(apply('Page.handleJavaScriptDialog', { accept: false })))) closed()
  }

  /** What its answer brings later is dropped. */
  function settleUnder(command: Pending) {
    const { kind, answer } = command
    const fail = () => answer.reject(new Error(DIALOG_HOLDS))
    command.stopTimer()
    if (kind === 'page') fail()
    else if (kind === 'other') command.stopTimer = clock.after(DIALOG_GRACE_MS, fail)
    else answer.resolve({})
  }
}
export type DialogGate = ReturnType<typeof createDialogGate>
