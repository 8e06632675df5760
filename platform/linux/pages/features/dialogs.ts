import type { Session } from '../../engine/session.ts'

/** How long a question may hold the page while a debugger is attached that wasn't told of it. */
const patience = 2000
/**
 * For how many milliseconds questions may follow one another, none later than `pause`. A form that names each field that
 * is missing takes a moment, and holds all that the person wrote there.
 */
const longest = 2000
const pause = 1000

/**
 * A page's own questions. The engine would put a box of its own over the page, so they never get that far: an alert is
 * read, confirm and prompt are cancelled, and a page may always be left. Only in documents that begin while a debugger is
 * attached do they reach the engine: a debugger that is told of one answers it, in its own time. Whether a driven page may
 * be left never does. The engine would have no page of the app hear the person until that is answered.
 */
export function createDialogs(debuggers: {
  /** Whether one answers the page's questions, now or in a moment. */
  answered(): boolean
  attached(): boolean
  told(): boolean
  driven: boolean
}) {
  const quieted = new Map<Session, Promise<string> | undefined>()
  return {
    prepare(session: Session, kind: 'page' | 'frame') {
      session.onEnd(() => quieted.delete(session))
      quieted.set(session, undefined)
      if (!debuggers.answered()) quiet(session)
      if (debuggers.driven) session.send('Page.addScriptToEvaluateOnNewDocument', { source: leaving }).catch(() => {})
      if (kind === 'page') answer(session)
    },
    /** From the next document on. */
    handOver() {
      for (const [session, script] of quieted)
        script?.then(
          (identifier) => allow(session, identifier),
          () => {},
        )
    },
    takeBack() {
      for (const session of quieted.keys()) quiet(session)
    },
  }

  function quiet(session: Session) {
    const script = { source: asking + leaving, runImmediately: true }
    const added = session.send('Page.addScriptToEvaluateOnNewDocument', script).then(({ identifier }) => identifier)
    added.catch(() => {})
    quieted.set(session, added)
  }

  function allow(session: Session, identifier: string) {
    session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
  }

  function answer(session: Session) {
    let limit: NodeJS.Timeout | undefined
    let began = 0
    let last = 0
    session.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
      const leaves = type === 'beforeunload'
      const settle = () => void session.send('Page.handleJavaScriptDialog', { accept: leaves })
      if (leaves && debuggers.driven) return settle()
      const dismiss = () => {
        if (!debuggers.told()) settle()
      }
      if (!debuggers.attached()) {
        dismiss()
        const now = performance.now()
        if (now - last > pause) began = now
        last = now
        if (now - began > longest) end(frameId)
        return
      }
      clearTimeout(limit)
      limit = setTimeout(dismiss, patience).unref()
    })
    session.on('Page.javascriptDialogClosed', () => clearTimeout(limit))
  }

  /**
   * A PDF's own scripts run before any of ours. One that asks without end would leave the person no moment for the page
   * around it. It has a process of its own, and a session that goes by the id of its frame.
   */
  function end(frameId: string) {
    for (const session of quieted.keys())
      session.send('Target.getTargetInfo').then(
        ({ targetInfo }) => {
          if (targetInfo.targetId === frameId) session.send('Page.crash')
        },
        () => {},
      )
  }
}

const asking = /* js */ `{
  const answers = { alert: undefined, confirm: false, prompt: null }
  for (const name in answers) window[name] = new Proxy(window[name], { apply: () => answers[name] })
}`

// A listener of ours for "beforeunload" would be simpler. But the engine waits for a document's answer when it has one,
// and for ever when the document was replaced meanwhile.
const leaving = /* js */ `{
  const leaving = BeforeUnloadEvent.prototype
  leaving.preventDefault = () => {}
  Object.defineProperty(leaving, 'returnValue', { get: () => '', set() {} })
  const { get, set } = Object.getOwnPropertyDescriptor(window, 'onbeforeunload')
  Object.defineProperty(window, 'onbeforeunload', {
    get,
    set: (run) => set.call(window, typeof run === 'function' ? (event) => void run.call(window, event) : run),
    configurable: true,
    enumerable: true,
  })
}`
