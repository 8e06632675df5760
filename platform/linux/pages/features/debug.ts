import { createEmitter } from '../../../emitter.ts'
import type { Debugger, Page } from '../../../pages.ts'
import { CommandError, type Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { createDialogs } from './dialogs.ts'

type Told = Parameters<Parameters<Debugger['on']>[1]>[0]
interface Events {
  message: Extract<Told, { method: string }>
  detached: Extract<Told, { reason: string }>
}

/** One attachment: the page's session and those that the debugger opened below it, by their names. */
interface Attachment {
  readonly own: Session
  readonly below: Map<string, Session>
  detach(): void
}

/** What the protocol can do for a page and those inside it. All else is for the engine, the desktop or other pages. */
const ofPages =
  /^(Accessibility|Animation|Audits|CSS|CacheStorage|DOM\w*|Debugger|Emulation|Fetch|HeapProfiler|IO|IndexedDB|Input|Inspector|LayerTree|Log|Media|Network|Overlay|Page|Performance\w*|Profiler|Runtime|Security|ServiceWorker|Storage|WebAudio|WebAuthn)\./
const furtherOnes = ['Browser.getVersion', 'Target.setAutoAttach', 'Target.getTargetInfo']
/** The first moves the downloads of a whole session, and the other can end the engine. */
const withheld = ['Page.setDownloadBehavior', 'Emulation.setDisplayFeaturesOverride']
const loadable = /^(https?|file|data|blob|javascript):|^about:blank/

function isOfPage(method: string, params: object): boolean {
  const { url, targetId } = params as Readonly<Record<string, unknown>>
  // By its settings or a page of the app's extension, the engine could be told anything.
  if (method === 'Page.navigate' && !loadable.test(URL.parse(`${url}`)?.href ?? '')) return false
  if (targetId !== undefined || withheld.includes(method)) return false
  return ofPages.test(method) || furtherOnes.includes(method)
}

/**
 * Lends the engine's protocol to the app, on a session of its own: what the app switches there doesn't touch what the
 * layer does with the same page.
 */
export const debug =
  ({ root }: { root: () => Promise<Session> }) =>
  ({ page, living }: FeatureHost): Feature<Pick<Page, 'debug'>> => {
    const events = createEmitter<Events>()
    let attaching: Promise<Attachment> | undefined
    let attachment: Attachment | undefined
    let dialogTold = false
    const dialogs = createDialogs({
      answered: () => attachment !== undefined || page.options.driven === true,
      attached: () => attachment !== undefined,
      told: () => dialogTold,
      driven: page.options.driven === true,
    })

    return {
      operations: {
        debug: {
          async attach() {
            living()
            attaching ??= attach()
            try {
              attachment = await attaching
            } catch (error) {
              attaching = undefined
              throw error
            }
          },
          detach: () => attachment?.detach(),
          async command(method, params = {}, session = '') {
            if (!attachment) throw new CommandError('No debugger is attached.', -32000)
            const target = session ? attachment.below.get(session) : attachment.own
            if (!target) throw new CommandError('Session with given id not found.', -32001)
            if (!isOfPage(method, params)) throw new CommandError(`'${method}' wasn't found`, -32601)
            // It would take the page to be where the person is, and let it keep their mouse.
            if (method === 'Page.bringToFront') return {}
            return target.send(method as 'Runtime.evaluate', params as { expression: string })
          },
          on: events.on,
        },
      },
      prepare: dialogs.prepare,
    }

    async function attach(): Promise<Attachment> {
      await page.session()
      const target = await new Promise<string>((found) => page.onBody((body) => found(body.target)))
      // Through a connection of its own, so that whoever waits for new pages doesn't take this session for one.
      const engine = await root()
      const { sessionId: road } = await engine.send('Target.attachToBrowserTarget')
      const browser = engine.below(road)
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId: target, flatten: true })
      const own = browser.below(sessionId)
      const below = new Map<string, Session>()
      let reason = 'target closed'

      follow(own, '')
      own.on('Inspector.detached', (told) => {
        reason = told.reason
      })
      own.onEnd(() => {
        if (attachment?.own !== own) return
        leave()
        events.emit('detached', { reason })
      })
      dialogs.handOver()
      return { own, below, detach: leave }

      function leave() {
        attachment = undefined
        attaching = undefined
        if (dialogTold) own.send('Page.handleJavaScriptDialog', { accept: false })
        dialogTold = false
        dialogs.takeBack()
        browser.send('Target.detachFromTarget', { sessionId })
        engine.send('Target.detachFromTarget', { sessionId: road })
      }

      function follow(session: Session, name: string) {
        session.onAny((method, params) => {
          if (method === 'Page.javascriptDialogOpening') dialogTold = true
          if (method === 'Page.javascriptDialogClosed') dialogTold = false
          if (attachment?.own === own) events.emit('message', { method, params, session: name })
        })
        session.on('Target.attachedToTarget', ({ sessionId: child }) => {
          const opened = session.below(child)
          below.set(child, opened)
          opened.onEnd(() => below.delete(child))
          follow(opened, child)
        })
      }
    }
  }
