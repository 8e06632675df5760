import type { Point } from '../../../geometry.ts'
import type { EditAction, Page } from '../../../pages.ts'
import type { Session } from '../../engine/session.ts'
import type { Feature, FeatureHost } from '../feature.ts'
import { ownWorld } from './own-world.ts'

const commands: { readonly [Action in EditAction]: string } = {
  undo: 'Undo',
  redo: 'Redo',
  cut: 'Cut',
  copy: 'Copy',
  paste: 'Paste',
  pasteAndMatchStyle: 'PasteAndMatchStyle',
  delete: 'Delete',
  selectAll: 'SelectAll',
}

/** What menus do to the focused part of a page, and to the picture that was clicked. */
export const edit =
  ({ copyPicture }: { copyPicture: (png: Uint8Array) => void }) =>
  ({ page, living }: FeatureHost): Feature<Pick<Page, 'edit' | 'replaceMisspelling' | 'copyPictureAt'>> => {
    const homes = new Map<string, Session>()
    return {
      operations: {
        edit: (action) => withPage((session) => command(session, commands[action])),
        replaceMisspelling: (word) =>
          withPage((session) => {
            command(session, 'SelectWord')
            return session.send('Input.insertText', { text: word })
          }),
        copyPictureAt: (point) =>
          withPage(async (session) => {
            const png = await pictureAt(session, point)
            if (png) copyPicture(Buffer.from(png, 'base64'))
          }),
      },
      prepare(session, kind) {
        // A new body has frames of its own.
        if (kind === 'page') homes.clear()
        session.on('Page.frameNavigated', ({ frame }) => void homes.set(frame.id, session))
        session.on('Page.frameDetached', ({ frameId, reason }) => {
          if (reason === 'remove') homes.delete(frameId)
        })
      },
    }

    function withPage(run: (session: Session) => Promise<unknown>) {
      living()
      page
        .session()
        .then(run)
        .catch(() => {})
    }

    /** Looks through to frames in processes of their own, each with a session and coordinates of its own. */
    async function pictureAt(session: Session, { x, y }: Point): Promise<string | undefined> {
      const at = { x: Math.round(x), y: Math.round(y) }
      const { backendNodeId, frameId } = await session.send('DOM.getNodeForLocation', at)
      const { node } = await session.send('DOM.describeNode', { backendNodeId })
      const inner = homes.get(node.frameId ?? '')
      if (inner && inner !== session) {
        const { model } = await session.send('DOM.getBoxModel', { backendNodeId })
        const [left = 0, top = 0] = model.content
        return pictureAt(inner, { x: x - left, y: y - top })
      }
      const { executionContextId } = await session.send('Page.createIsolatedWorld', { frameId, worldName: ownWorld })
      const { object } = await session.send('DOM.resolveNode', { backendNodeId, executionContextId })
      const drawn = await draw(session, object.objectId)
      if (drawn) return drawn
      // A picture of another site can't be read in the page; the engine still has what it loaded.
      if (node.localName !== 'img') return
      const source = await session.send('Runtime.callFunctionOn', {
        objectId: object.objectId,
        functionDeclaration: 'function () { return this.currentSrc }',
      })
      const { content } = await session.send('Page.getResourceContent', { frameId, url: source.result.value })
      return draw(session, object.objectId, content)
    }
  }

const command = (session: Session, name: string) =>
  session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [name] })

async function draw(session: Session, objectId: string | undefined, bytes = ''): Promise<string | undefined> {
  const { result, exceptionDetails } = await session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: asPng,
    arguments: [{ value: bytes }],
    awaitPromise: true,
    returnByValue: true,
  })
  return exceptionDetails ? undefined : result.value
}

const asPng = /* js */ `async function (bytes) {
  const source = bytes ? await createImageBitmap(new Blob([Uint8Array.fromBase64(bytes)])) : this
  const canvas = new OffscreenCanvas(source.naturalWidth ?? source.width, source.naturalHeight ?? source.height)
  canvas.getContext('2d').drawImage(source, 0, 0)
  const png = await canvas.convertToBlob({ type: 'image/png' })
  return new Uint8Array(await png.arrayBuffer()).toBase64()
}`
