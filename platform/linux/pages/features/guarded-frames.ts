import { randomUUID } from 'node:crypto'
import type { Engine } from '../../engine/engine.ts'
import { onceLimited } from '../../engine/forbidden.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature } from '../feature.ts'
import { createEachSession } from './each-session.ts'

/**
 * Takes peer connections from sandboxed frames, whose packets reach anybody. The app's extension does so for good; this is
 * for computers on which it may not run.
 *
 * The engine runs a text that a page puts into such a frame before anybody can listen to the frame's process. So on its way
 * there, the text gets a first script of ours. What follows waits until that is answered, once all guards stand.
 */
export function guardedFrames({ engine, unextended }: { engine: Engine; unextended: boolean }) {
  const path = `/${randomUUID()}`
  const source = guardScript(path)
  /** By the engine's ids of frames in processes of their own. Settled once all guards stand there. */
  const guards = new Map<string, PromiseWithResolvers<void>>()
  const sessions = createEachSession((session) => {
    session.send('Page.addScriptToEvaluateOnNewDocument', { source, runImmediately: true })
    // Answered after all that the session was told before.
    session.send('Page.getFrameTree').then(
      ({ frameTree: { frame } }) => {
        guardsOf(frame.id).resolve()
        session.onEnd(() => guards.delete(frame.id))
      },
      () => {},
    )
  })
  if (unextended) begin()
  else onceLimited(begin)

  function begin() {
    engine.onUp((root) => {
      // The engine lets only one owner hold requests in a session.
      root.send('Target.attachToBrowserTarget').then(
        ({ sessionId }) => answerFirstScripts(root.below(sessionId)),
        () => {},
      )
    })
    sessions.want()
  }

  function answerFirstScripts(gate: Session) {
    gate.on('Fetch.requestPaused', async ({ requestId, frameId }) => {
      const isApart = await gate.send('Target.getTargetInfo', { targetId: frameId }).catch(() => false)
      // One that shares its page's process has its guards from there.
      if (isApart) await guardsOf(frameId).promise
      gate.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body })
    })
    gate.send('Fetch.enable', { patterns: [{ urlPattern: `*${path}` }] })
  }

  function guardsOf(frame: string) {
    const there = guards.get(frame) ?? Promise.withResolvers<void>()
    guards.set(frame, there)
    return there
  }

  return (): Feature => ({ operations: {}, prepare: sessions.add })
}

const responseHeaders = [
  { name: 'Content-Type', value: 'text/javascript' },
  // For pages that take only what says so.
  { name: 'Cross-Origin-Resource-Policy', value: 'cross-origin' },
]
const body = Buffer.from('document.currentScript.remove()').toString('base64')

const guardScript = (path: string) => /* js */ `
if (origin === 'null' && self !== top) {
  delete self.RTCPeerConnection
  delete self.webkitRTCPeerConnection
} else if (origin.startsWith('http')) {
  const first = '<script src="' + origin + '${path}"></script>'
  const frames = HTMLIFrameElement.prototype
  const { get, set } = Object.getOwnPropertyDescriptor(frames, 'srcdoc')
  const { getAttribute, setAttribute } = frames
  const isText = (name) => String(name).toLowerCase() === 'srcdoc'
  const own = (text) => text?.replace(first, '')
  Object.defineProperty(frames, 'srcdoc', {
    get() {
      return own(get.call(this))
    },
    set(text) {
      // A page that lets only texts of its own kind pass has made sure of them.
      set.call(this, typeof text === 'object' ? text : first + text)
    },
    configurable: true,
    enumerable: true,
  })
  frames.setAttribute = function (name, value) {
    if (isText(name)) this.srcdoc = value
    else setAttribute.call(this, name, value)
  }
  frames.getAttribute = function (name) {
    const value = getAttribute.call(this, name)
    return isText(name) ? own(value) ?? null : value
  }
  // One that came as markup begins anew. Whatever ran in it by then ends before it has reached anybody.
  const all = document.getElementsByTagName('iframe')
  new MutationObserver(() => {
    for (const frame of [...all]) {
      const text = get.call(frame)
      const isApart = frame.hasAttribute('sandbox') && !frame.sandbox.contains('allow-same-origin')
      if (!isApart || !text || text.startsWith(first)) continue
      try {
        frame.srcdoc = text
      } catch {
        // Such a page takes no text of ours.
        continue
      }
      const { parentNode, nextSibling } = frame
      frame.remove()
      parentNode.insertBefore(frame, nextSibling)
    }
  }).observe(document, { childList: true, subtree: true })
}`
