import { h } from './elements.js'

/** In points. Drawn, that takes half a gigabyte of memory. */
const LARGEST = 2 ** 27
/** Of any wider ones, hundreds are in sight at once, each a thin line. */
const WIDEST = 2 ** 14
/** In points. Dozens of larger ones in sight would keep the page busy for half a minute, each time it is drawn. */
const LARGE = 2 ** 24
/** What is shown of those: as wide as a conversation has them on a sharp screen, and no more than so many points. */
const SMALL = { width: 720, points: 2 ** 23 }
/** It has come once already, perhaps by a slow line. */
const PATIENCE_MS = 120_000

/**
 * A picture may come from anywhere, and a small file can have gigabytes to draw. How large it is, the engine knows before
 * it draws it, and what is hidden isn't drawn.
 */
export function picture(given) {
  const image = h('img', given)
  const show = async () => {
    if (!canBeDrawn(image) || (pointsOf(image) > LARGE && !(await drawSmall(image)))) {
      image.removeAttribute('src')
      image.alt &&= 'A picture that is too large to be shown'
    }
    image.style.visibility = ''
  }
  image.style.visibility = 'hidden'
  // One that was drawn before is there at once, and doesn't flicker.
  if (image.complete && image.naturalWidth) show()
  else for (const name of ['load', 'error']) image.addEventListener(name, show, { once: true })
  return image
}

const pointsOf = (image) => image.naturalWidth * image.naturalHeight
const canBeDrawn = (image) => image.naturalWidth <= WIDEST && pointsOf(image) <= LARGEST

/** The small copies, by the address of the whole picture. */
const copies = new Map()
let last = Promise.resolve()

/** What the person saves or copies is still the whole one. False where there can be no small one. */
async function drawSmall(image) {
  const { src } = image
  if (!copies.has(src)) copies.set(src, copyOf(src))
  const copy = await copies.get(src)
  if (copy) image.style.content = `url(${copy})`
  else copies.delete(src)
  return copy !== undefined
}

/** Nothing where there can be none. */
async function copyOf(src) {
  const answer = fetch(src, { signal: AbortSignal.timeout(PATIENCE_MS) })
  const file = await answer.then((whole) => whole.blob()).catch(() => undefined)
  // One at a time: each takes the memory that the whole picture does.
  if (file) last = last.then(() => smallCopy(file)).catch(() => undefined)
  return file && last
}

/** Made from the file, and so beside all that the page does. */
async function smallCopy(file) {
  const whole = new Image()
  whole.src = URL.createObjectURL(file)
  await new Promise((done) => {
    whole.onload = whole.onerror = done
  })
  URL.revokeObjectURL(whole.src)
  // Another place can answer with another one now.
  if (!canBeDrawn(whole)) return undefined
  const { naturalWidth: width, naturalHeight: height } = whole
  const resizeWidth = Math.ceil(Math.min(width, SMALL.width, Math.sqrt((SMALL.points * width) / height)))
  const small = await createImageBitmap(file, { resizeWidth, resizeQuality: 'medium' })
  const canvas = new OffscreenCanvas(small.width, small.height)
  // Handed over as it is, a photo would lie on its side.
  canvas.getContext('2d').drawImage(small, 0, 0)
  return URL.createObjectURL(await canvas.convertToBlob())
}
