import type { Page } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { justUsed } from './just-used.ts'

/** What a page's file field asks for. */
export interface FileWish {
  readonly many: boolean
  /** A folder, with all that is in it. */
  readonly folder: boolean
  /** As the page wrote it, such as "image/*, .csv"; empty for any file. */
  readonly accept: string
}

/** Answers no paths when the person cancels, or the signal does. */
export type PickFiles = (wish: FileWish, page: Page, signal: AbortSignal) => Promise<readonly string[]>

/** Has the app ask the person for the files that a page wants. The engine's own dialog never opens. */
export const fileChoosers =
  ({ pickFiles }: { pickFiles: PickFiles }) =>
  (host: FeatureHost): Feature => {
    const { page, events } = host
    const isUsed = justUsed(host)
    /** The field that the person is choosing for. */
    let field: number | undefined

    return {
      operations: {},
      prepare(session) {
        session.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
          // Otherwise its program sees to that.
          if (page.options.driven && !isUsed()) return
          // A second click on the same field asks nothing new.
          if (backendNodeId && backendNodeId !== field)
            choose(session, backendNodeId, mode === 'selectMultiple').catch(() => {}) // the field is gone
        })
        session.send('Page.setInterceptFileChooserDialog', { enabled: true })
      },
    }

    async function choose(session: Session, backendNodeId: number, many: boolean) {
      if (field) return cancel(session, backendNodeId)
      field = backendNodeId
      const left = new AbortController()
      const off = events.on('navigated', () => left.abort())
      session.onEnd(() => left.abort())
      try {
        const { node } = await session.send('DOM.describeNode', { backendNodeId })
        const { webkitdirectory: folder, accept = '' } = attributesIn(node.attributes)
        const files = await pickFiles({ many, folder: folder !== undefined, accept }, page, left.signal)
        if (files.length) await session.send('DOM.setFileInputFiles', { files: [...files], backendNodeId })
        else await cancel(session, backendNodeId)
      } finally {
        off()
        field = undefined
      }
    }
  }

async function cancel(session: Session, backendNodeId: number) {
  const { object } = await session.send('DOM.resolveNode', { backendNodeId })
  await session.send('Runtime.callFunctionOn', {
    objectId: object.objectId,
    functionDeclaration: `function () { this.dispatchEvent(new Event('cancel', { bubbles: true })) }`,
  })
  session.send('Runtime.releaseObject', { objectId: object.objectId ?? '' })
}

/** The engine lists them as name, value, name, value. */
function attributesIn(list: readonly string[] = []): Readonly<Record<string, string>> {
  return Object.fromEntries(list.flatMap((name, at) => (at % 2 ? [] : [[name, list[at + 1] ?? '']])))
}
