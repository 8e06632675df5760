import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { NoteEvents, NoteText } from '../../../desk.ts'
import { createEmitter, type Emitter } from '../../../emitter.ts'
import type { Page } from '../../../pages.ts'
import type { Picture } from '../../../pictures.ts'
import { createSurfaces } from '../../display/surfaces.ts'
import { startScreen } from '../../display/test-screen.ts'
import { createEngine } from '../../engine/start-engine.ts'
import { createBlankPages } from '../blank-pages.ts'
import { createPages } from '../pages.ts'
import { pageFeatures } from './all.ts'
import type { FileWish } from './file-choosers.ts'

/**
 * Real pages with all their features, and a site for them to show. "OTHER" in a document stands for the same server as
 * another site, "/to?…" leads to any address, "/never" doesn't answer, and "/521" does so with that number.
 */
export async function startSite(
  documents: Readonly<Record<string, string>>,
  /** What a document must wait for before the site is asked. */
  awaited: (path: string) => Promise<unknown> | undefined = () => undefined,
) {
  const folder = mkdtempSync(join(tmpdir(), 'features-'))
  const asked: IncomingMessage[] = []
  const server = createServer((request, response) => {
    asked.push(request)
    const path = request.url ?? ''
    if (path === '/never') return
    const [, to] = /^\/to\?(.*)/.exec(path) ?? []
    if (to) return void response.writeHead(302, { location: decodeURIComponent(to) }).end()
    const document = documents[path] ?? path
    if (/^\/\d{3}$/.test(path)) response.statusCode = Number(path.slice(1))
    if (path.endsWith('.png')) return void response.end(Buffer.from(document, 'base64'))
    response.setHeader('content-type', path.endsWith('.js') ? 'text/javascript' : 'text/html')
    response.end(document.replaceAll('OTHER', other))
  })
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  const other = `http://localhost:${port}`

  const screen = await startScreen()
  const log = (line: string) => void (process.env.SHOW_LOG && console.error(line))
  const engine = createEngine({ folder, switches: new Map(), log })
  const surfaces = await createSurfaces({ display: screen.display, engine })
  engine.onUp((root) => {
    // As the profiles do: the engine asks the person about a second download otherwise.
    root.send('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true })
  })
  const copied: Uint8Array[] = []
  const notes: { text: NoteText; events: Emitter<NoteEvents> }[] = []
  const broughtBack: Page[] = []
  const wishes: FileWish[] = []
  const picks: string[][] = []
  const features = pageFeatures({
    engine,
    picture: (png) => ({ png: () => png }) as Picture,
    copyPicture: (png) => void copied.push(png),
    async pickFiles(wish) {
      wishes.push(wish)
      return picks.shift() ?? []
    },
    notes: {
      async note(text) {
        const events = createEmitter<NoteEvents>()
        notes.push({ text, events })
        setImmediate(events.emit, 'shown', undefined)
        return { on: events.on, close: () => events.emit('closed', undefined) }
      },
      picture: (address) => ({ dataUrl: () => address }) as Picture,
      bringBack: (page) => void broughtBack.push(page),
    },
    awaited: (_, url) => awaited(new URL(url).pathname),
    patience: 500,
    silence: 1000,
    unextended: true,
  })
  const pages = createPages({
    engine,
    surfaces,
    blanks: createBlankPages({ engine, flags: async () => [], log }),
    features,
    log,
  })

  return {
    site: `http://127.0.0.1:${port}`,
    other,
    asked,
    /** How often a path was asked for. */
    hits: (path: string) => asked.filter(({ url }) => url === path).length,
    copied,
    /** What pages notified the person of, and the pages whose window came back. */
    notes,
    broughtBack,
    /** What file fields asked for, and what the person is to choose, in turn. */
    wishes,
    picks,
    engine,
    open: () => pages.open({}),
    async stop() {
      await engine.stop()
      await screen.stop()
      server.closeAllConnections()
      server.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
