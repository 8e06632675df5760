import { randomUUID } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import type { Frame } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import { createCodec } from './codec.ts'
import type { Standstill } from './standstill.ts'
import type { Welcome } from './worlds.ts'

/** What bridges ask of the main process. */
export interface Requests {
  call(from: Frame | undefined, channel: string, values: unknown[]): unknown
  callNow(from: Frame | undefined, channel: string, values: unknown[]): unknown
  tell(from: Frame | undefined, channel: string, values: unknown[]): void
}

/** The bridge of the document that the page shows now. */
interface World {
  /** The engine's random id of the process with the number of the script context: no other world has the same. */
  readonly place: string
  readonly context: number
  readonly frame: string
  readonly way: string
  /** The engine's handle of the bridge's `hear`. */
  readonly hear: string
  question: Question | undefined
}

type Question = 'file' | { readonly channel: string; readonly values: unknown[] }

const { write, read } = createCodec()

/**
 * The line between the main process and the bridge in one page's documents.
 *
 * Out of the bridge, messages come through a function that the engine puts into the bridge's world alone, under a name
 * made up for each document. Into the bridge they go by the engine's handle of its `hear`. The two are exchanged at a
 * `debugger` stop that begins every document; questions that can't wait are answered at such a stop too.
 */
export function openLine({
  session,
  secret,
  switches,
  frame,
  requests,
  standstill,
  log,
}: {
  session: Session
  /** The name of the bridge's script, which no script of a page knows. */
  secret: string
  switches: () => readonly string[]
  frame: (id: string) => Frame | undefined
  requests: Requests
  standstill: Standstill
  log: (line: string) => void
}) {
  const scripts = new Map<string, { readonly context: number; readonly frame: string }>()
  let world: World | undefined
  /** Ends the wait for the stop that the page is in. */
  let leave = () => {}

  // Without the limit the engine keeps the text of every script that ever ran.
  session.send('Debugger.enable', { maxScriptsCacheSize: 0 })
  // Stops in the page's own scripts are passed over, unless a developer has tools open that want them.
  session.send('Debugger.setBlackboxPatterns', { patterns: [`^(?!${secret}$)`], skipAnonymous: true })

  // Numbers of scripts repeat from process to process: the latest script of a number is the one that counts.
  session.on('Debugger.scriptParsed', ({ scriptId, url, executionContextId, executionContextAuxData }) => {
    const { type, frameId } = (executionContextAuxData ?? {}) as { type?: string; frameId?: string }
    if (url === secret && type === 'isolated' && frameId)
      scripts.set(scriptId, { context: executionContextId, frame: frameId })
    else scripts.delete(scriptId)
  })
  session.on('Runtime.executionContextsCleared', () => scripts.clear())
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
    for (const [id, { context }] of scripts) if (context === executionContextId) scripts.delete(id)
  })

  session.on('Debugger.paused', ({ reason, callFrames: [top] }) => {
    const script = top && scripts.get(top.location.scriptId)
    if (script) standstill.during(() => seeThrough(() => answerStop(top, script)))
    else if (reason === 'OOM') goOn()
  })

  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (!world || name !== world.way || executionContextId !== world.context) return
    const [kind, channel, values, call] = read(payload) as [string, string, unknown[], number]
    const from = frame(world.frame)
    if (kind === 'tell') requests.tell(from, channel, values)
    else if (kind === 'call') answerCall(world, channel, call, () => requests.call(from, channel, values))
    else if (kind === 'now') world.question = { channel, values }
    else if (kind === 'file') world.question = 'file'
    else log(`bridge failed: ${channel}`)
  })

  return {
    tell: (channel: string, values: unknown[]) => say(world, write(['tell', channel, ...values])),
    /** The page's process ended, perhaps in the middle of a stop: nothing sent to it is answered. */
    crashed: () => leave(),
  }

  /** A page that begins another stop has left this one, perhaps for another document: only the latest is let go. */
  async function seeThrough(answerIt: () => Promise<unknown>) {
    leave()
    const { promise: left, resolve } = Promise.withResolvers<void>()
    let hasLeft = false
    leave = () => {
      hasLeft = true
      resolve()
    }
    const answer = async () => {
      await answerIt().catch((error) => hasLeft || report(error))
      if (!hasLeft) await goOn()
    }
    await Promise.race([answer(), left])
  }

  function answerCall(asker: World, channel: string, call: number, run: () => unknown) {
    const fail = (error: unknown) => reply(write(['failed', call, failure(channel, error)]))
    const done = (value: unknown) => {
      try {
        reply(write(['done', call, value]))
      } catch (error) {
        fail(error)
      }
    }
    const reply = (text: string) => say(asker, text)
    try {
      const result = run()
      if (result instanceof Promise) result.then(done, fail)
      else done(result)
    } catch (error) {
      fail(error)
    }
  }

  async function answerStop(top: Protocol.Debugger.CallFrame, script: { context: number; frame: string }) {
    const place = placeOf(top.scopeChain[0]?.object.objectId)
    if (top.functionName === 'greet') return welcome(top, script, place)
    if (!world || world.place !== place) return
    const { question } = world
    world.question = undefined
    if (question === 'file') await callHear(world.hear, write(['answer', true, await pathOfFile(world)]))
    else if (question) await callHear(world.hear, answerNow(world, question))
  }

  /**
   * The world counts only once its own `hear` took the welcome: a page that moves to another process meanwhile would
   * otherwise get the way out into a context of the same number.
   */
  async function welcome(top: Protocol.Debugger.CallFrame, script: { context: number; frame: string }, place: string) {
    world = undefined
    if (!frame(script.frame)?.main) return
    const way = `way-${randomUUID()}`
    const welcome: Welcome = { way, switches: switches() }
    session.send('Runtime.addBinding', { name: way, executionContextId: script.context })
    const { result } = await session.send('Debugger.evaluateOnCallFrame', {
      callFrameId: top.callFrameId,
      expression: `_hear(${JSON.stringify(write(['answer', true, welcome]))}), _hear`,
    })
    if (result.objectId) world = { ...script, place, way, hear: result.objectId, question: undefined }
  }

  function answerNow({ frame: from }: World, { channel, values }: Exclude<Question, 'file'>): string {
    try {
      return write(['answer', true, requests.callNow(frame(from), channel, values)])
    } catch (error) {
      return write(['answer', false, failure(channel, error)])
    }
  }

  async function pathOfFile({ hear }: World): Promise<string> {
    const { result } = await callHear(hear, write(['file']))
    if (!result.objectId) return ''
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId }).catch(() => ({ path: '' }))
    session.send('Runtime.releaseObject', { objectId: result.objectId })
    return path
  }

  function report(error: Error) {
    if (!session.ended()) log(`a bridge was not answered: ${error.message}`)
  }

  /** The engine obeys this before what was sent earlier, so answers must have arrived. */
  async function goOn() {
    await session.send('Debugger.resume').catch(() => {})
  }

  /** Lost when the page shows another document by then. */
  function say(to: World | undefined, text: string) {
    standstill.after(() => {
      if (to && to === world) callHear(to.hear, text)
    })
  }

  function callHear(hear: string, text: string) {
    return session.send('Runtime.callFunctionOn', {
      objectId: hear,
      functionDeclaration: 'function(text){return this(text)}',
      arguments: [{ value: text }],
    })
  }
}

function failure(channel: string, error: unknown) {
  const text = error instanceof Error ? `${error.name}: ${error.message}` : `Error: ${error}`
  return `Error invoking remote method '${channel}': ${text}`
}

/** An object's id begins with the place of its world. */
function placeOf(objectId = '') {
  return objectId.slice(0, objectId.lastIndexOf('.'))
}
