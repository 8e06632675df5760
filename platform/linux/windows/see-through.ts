import { createEmitter } from '../../emitter.ts'
import type { Off } from '../../events.ts'
import type { Box } from '../../geometry.ts'
import type { Page } from '../../pages.ts'
import type { Body, EnginePage } from '../pages/engine-page.ts'
import { ownWorld } from '../pages/features/own-world.ts'
import type { Pane } from './pane.ts'

/** How long the page below may take to draw itself, and the page above to show that, in milliseconds. */
const patience = 1500

/**
 * A pane that seems see-through, which the engine's windows can't be: where its page paints nothing, it shows a still
 * picture of the page below. It is seen once that picture lies there, and grows behind its former outline, so that
 * nothing flickers.
 */
export function createSeeThroughPane(pane: Pane, below: () => EnginePage | undefined): Pane {
  const events = createEmitter<{ ready: boolean }>()
  let body: Body | undefined
  let box: Box = { x: 0, y: 0, width: 1, height: 1 }
  let laid = false
  /** Counts what makes a picture under way worthless. */
  let turn = 0
  /** Pictures are numbered as they are asked for; this is the latest that lies there. */
  let [asked, latest] = [0, 0]
  let offBelow: Off | undefined

  pane.page.onBody((now) => {
    body = now
    laid = false
  })
  pane.on('ready', (ready) => {
    if (ready) return void come()
    laid = false
    turn += 1
    events.emit('ready', false)
  })
  // A new document has lost it.
  pane.page.on('navigated', () => laid && void lay())

  return {
    ...pane,
    ready: () => laid && pane.ready(),
    leave() {
      offBelow?.()
      laid = false
      turn += 1
      pane.leave()
    },
    place(next) {
      const grows = next.width > box.width || next.height > box.height
      const former = box
      box = next
      if (laid && grows) return void grow(former)
      pane.place(next)
      if (!laid && pane.ready()) void come()
    },
    // It may just be coming, with a picture of how that was.
    lookThrough: () => pane.ready() && void lay(),
    inSight(now) {
      pane.inSight(now)
      // There is no picture of a page that nobody sees, and it may have changed since the last one.
      if (now && laid) void lay()
    },
    on: (name, run) => (name === 'ready' ? events.on('ready', run as (ready: boolean) => void) : pane.on(name, run)),
  }

  async function come() {
    const page = below()
    if (!page) return
    offBelow?.()
    offBelow = page.on('stopped', () => laid && void lay())
    turn += 1
    const own = turn
    await lay()
    await holdPresses()
    if (turn !== own || laid) return
    laid = true
    events.emit('ready', true)
  }

  async function grow(former: Box) {
    turn += 1
    const own = turn
    await lay()
    if (turn !== own) return
    const surface = pane.surface()
    await surface?.clip(former)
    await holdPresses()
    pane.place(box)
    await drawn()
    await holdPresses()
    await surface?.clip()
  }

  /** Puts what the page below shows now under the page: on a busy computer, after those who wait for it have gone on. */
  function lay() {
    return inTime(layNow())
  }

  async function layNow() {
    // The app may still be telling that page to make room.
    await new Promise((next) => setImmediate(next))
    asked += 1
    const own = asked
    const session = await below()?.session()
    const taken = await session?.send('Page.captureScreenshot', fast)
    if (!taken || !body || own < latest) return
    latest = own
    const { session: above } = body
    const ground = await inOwnWorld(`(${layPicture})(${JSON.stringify(taken.data)}, ${box.x}, ${box.y})`)
    // The engine fills what a page has no picture of yet, and would take white.
    const [r = 0, g = 0, b = 0] = Object.values(Object(ground)) as number[]
    above.send('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b } })
  }

  /** Settles once the page has painted itself in its new size. */
  function drawn() {
    return inTime(inOwnWorld(`(${hasSize})(${box.width}, ${box.height})`))
  }

  /**
   * The page below can have the person click quickly, and this one come under their pointer. One of the same site wouldn't,
   * and who opens this one from there is heard at once.
   */
  function holdPresses() {
    return siteOf(below()) === siteOf(pane.page) ? undefined : inTime(inOwnWorld('globalThis.holdPresses?.()'))
  }

  async function inOwnWorld(expression: string): Promise<unknown> {
    if (!body) return undefined
    const { session, target: frameId } = body
    const world = await session.send('Page.createIsolatedWorld', { frameId, worldName: ownWorld })
    const { result } = await session.send('Runtime.evaluate', {
      expression,
      contextId: world.executionContextId,
      awaitPromise: true,
      returnByValue: true,
    })
    return result.value
  }
}

const fast = { optimizeForSpeed: true }

/** A page that hangs or is gone must not keep another one from showing. */
const inTime = <Answer>(work: Promise<Answer>): Promise<Answer | undefined> =>
  Promise.race([
    work.catch(() => undefined),
    new Promise<undefined>((late) => setTimeout(late, patience, undefined).unref()),
  ])

// The functions below run in the page, in a world of their own.

interface Canvas {
  width: number
  height: number
  readonly style: { cssText: string }
  readonly currentCSSZoom?: number
  getContext(kind: string): { transferFromImageBitmap(picture: object): void }
}
declare const document: {
  readonly documentElement: { prepend(child: unknown): void }
  createElement(name: string): {
    readonly style: { cssText: string }
    readonly currentCSSZoom?: number
    remove(): void
    attachShadow(options: object): { append(child: unknown): void }
  }
}
declare const OffscreenCanvas: new (
  width: number,
  height: number,
) => {
  getContext(kind: string): {
    drawImage(picture: object, ...box: number[]): void
    getImageData(...box: number[]): { readonly data: Uint8ClampedArray }
  }
}
declare const createImageBitmap: (from: Blob) => Promise<{ readonly width: number; readonly height: number }>
declare const requestAnimationFrame: (run: () => void) => void
declare const devicePixelRatio: number
declare const innerWidth: number
declare const innerHeight: number

/** In a closed tree, on a canvas without an address: no script of the page's gets at it. Answers its usual colour. */
async function layPicture(data: string, x: number, y: number) {
  const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))
  const picture = await createImageBitmap(new Blob([bytes]))
  const { width, height } = picture
  const sample = new OffscreenCanvas(1, 1).getContext('2d')
  sample.drawImage(picture, 0, 0, 1, 1)
  const ground = [...sample.getImageData(0, 0, 1, 1).data]
  const canvas = document.createElement('canvas') as unknown as Canvas
  Object.assign(canvas, { width, height })
  canvas.getContext('bitmaprenderer').transferFromImageBitmap(picture)
  const layer = document.createElement('div')
  layer.style.cssText = 'all:initial;position:fixed;inset:0;overflow:hidden;z-index:-2147483648;pointer-events:none'
  layer.attachShadow({ mode: 'closed' }).append(canvas)
  document.documentElement.prepend(layer)
  const pixel = 1 / (devicePixelRatio * (layer.currentCSSZoom ?? 1))
  canvas.style.cssText = `position:absolute;left:${-x * pixel}px;top:${-y * pixel}px;width:${width * pixel}px;height:${height * pixel}px`
  const world = globalThis as { pictureBelow?: typeof layer }
  await new Promise<void>((done) => requestAnimationFrame(() => requestAnimationFrame(done)))
  world.pictureBelow?.remove()
  world.pictureBelow = layer
  return ground
}

function hasSize(width: number, height: number) {
  const isThere = () =>
    Math.abs(innerWidth * devicePixelRatio - width) < 5 && Math.abs(innerHeight * devicePixelRatio - height) < 5
  return new Promise<void>((done) => {
    // What is drawn takes a few frames more to the screen.
    const settle = (frames: number) => (frames ? requestAnimationFrame(() => settle(frames - 1)) : done())
    const look = () => requestAnimationFrame(isThere() ? () => settle(4) : look)
    look()
  })
}

/** Nobody shares one with a page that has none. */
function siteOf(page: Page | undefined) {
  const origin = URL.parse(page?.url() ?? '')?.origin
  return origin && origin !== 'null' ? origin : page
}
