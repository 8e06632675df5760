import type { Protocol } from 'devtools-protocol'
import type { Frame } from '../../pages.ts'
import type { Session } from '../engine/session.ts'
import { isElsewhere } from '../profiles/loopback.ts'

interface Known {
  readonly frame: Frame
  url: string
  origin: string
  parent: string | undefined
}

/** The frames of one page, kept from what the engine tells. */
export function createFrames(pageId: number) {
  const known = new Map<string, Known>()
  // Its engine id changes when the engine is started again, so it goes by one of ours.
  const shown: Omit<Known, 'frame'> = { url: '', origin: 'null', parent: undefined }
  const main: Frame = {
    id: `page-${pageId}`,
    main: true,
    url: () => shown.url,
    origin: () => shown.origin,
    parent: () => undefined,
  }
  let mainId = ''
  /** Whether a frame has shown a site from elsewhere since the page's own document came. */
  let hasSite = false
  /** Where frames are on their way to. */
  const coming = new Map<string, string>()

  return {
    main,
    get: (id: string): Frame | undefined => (id === mainId ? main : known.get(id)?.frame),
    isMain: (id: string) => id === mainId,
    hasSite: () => hasSite,
    /** Whether any frame shows this origin, or is on its way there. */
    shows: (origin: string) =>
      [shown.url, ...coming.values(), ...[...known.values()].map(({ url }) => url)].some(
        (url) => URL.parse(url)?.origin === origin,
      ),
    /** A new body: its main frame goes by this id, and has none below it yet. */
    begin(id: string) {
      mainId = id
      known.clear()
      coming.clear()
    },
    /** Its next body shows nothing of what was here, also where it never comes to show anything. */
    leave() {
      Object.assign(shown, { url: '', origin: 'null' })
    },
    /** Reads what a session tells of its frames. */
    follow(session: Session) {
      session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
        if (frameId !== mainId) at(frameId).parent = parentFrameId
      })
      session.on('Page.frameStartedNavigating', ({ frameId, url }) => {
        hasSite ||= frameId !== mainId && isElsewhere(url)
        coming.set(frameId, url)
      })
      session.on('Page.frameNavigated', ({ frame }) => {
        showing(frame)
        // Its true origin comes with its script context, which a frame's first document can hand on to the next.
        if (at(frame.id).origin !== frame.securityOrigin) at(frame.id).origin = 'null'
      })
      session.on('Page.documentOpened', ({ frame }) => showing({ ...frame, url: trueAddress(frame.id, frame.url) }))
      session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
        at(frameId).url = trueAddress(frameId, url)
      })
      session.on('Page.frameDetached', ({ frameId, reason }) => {
        if (reason === 'remove') forget(frameId)
      })
      session.on('Runtime.executionContextCreated', ({ context }) => {
        const { frameId, isDefault } = (context.auxData ?? {}) as { frameId?: string; isDefault?: boolean }
        if (frameId && isDefault) at(frameId).origin = context.origin.startsWith('://') ? 'null' : context.origin
      })
      // Each logged object would otherwise live as long as its page.
      session.on('Runtime.consoleAPICalled', ({ args }) => {
        if (args.some(({ objectId }) => objectId))
          session.send('Runtime.releaseObjectGroup', { objectGroup: 'console' })
      })
      session.send('Page.enable')
      session.send('Runtime.enable')
    },
  }

  /** A page that has a blank frame, or a blob's, write it anew takes on that address, and is its server's all the same. */
  function trueAddress(id: string, url: string): string {
    const before = at(id).url
    return before.startsWith('http') && !url.startsWith('http') ? before : url
  }

  function showing({ id, parentId, url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame) {
    if (!parentId) {
      mainId = id
      known.clear()
      coming.clear()
    }
    coming.delete(id)
    hasSite = parentId !== undefined && (hasSite || isElsewhere(url))
    const frame = at(id)
    frame.parent = parentId
    frame.url = unreachableUrl ?? url + urlFragment
  }

  function at(id: string): Omit<Known, 'frame'> {
    if (id === mainId) return shown
    const there = known.get(id)
    if (there) return there
    const made: Known = {
      url: '',
      origin: 'null',
      parent: undefined,
      frame: {
        id,
        main: false,
        url: () => known.get(id)?.url ?? '',
        origin: () => known.get(id)?.origin ?? 'null',
        parent: () => {
          const parent = known.get(id)?.parent ?? ''
          return parent === mainId ? main : known.get(parent)?.frame
        },
      },
    }
    known.set(id, made)
    return made
  }

  function forget(id: string) {
    known.delete(id)
    coming.delete(id)
    for (const [child, { parent }] of known) if (parent === id) forget(child)
  }
}
