import { h } from '../shared/elements.js'
import { keepIfRoom } from '../shared/if-room.js'
import { ask } from '../shared/server.js'
import { pictureOf } from './avatar.js'

/**
 * The list of all places comes without pictures, and a place gives them only to whoever is signed in there. So they are kept
 * here, in small, from when the person last opened a bot of that place.
 */
const KEPT = 'kiv-faces:'
/** Drafts need the storage more. */
const MOST = 50
/** In points, sharp where it is largest. */
const SIDE = 128
/** A small file can have gigabytes to draw. */
const LARGEST = 2 ** 24

/** Each by its bot. */
const facesOf = (place) => JSON.parse(localStorage.getItem(KEPT + place) ?? '{}')
export const withFaces = (place, bots) => {
  const faces = facesOf(place)
  return bots.map((bot) => ({ ...bot, avatarUrl: faces[bot.id] }))
}

/** Asks a place that is open at this address. */
export async function learnFaces(place, at) {
  const { bots } = await ask(`GET ${at}/api/bots`)
  const faces = {}
  for (const bot of bots.filter(pictureOf).slice(0, MOST)) {
    const src = pictureOf(bot)
    faces[bot.id] = await small(src.startsWith('data:') ? src : at + src)
  }
  keepIfRoom(KEPT + place, JSON.stringify(faces))
}

async function small(src) {
  const image = h('img', { src })
  await new Promise((done) => {
    image.onload = image.onerror = done
  })
  const { naturalWidth: width, naturalHeight: height } = image
  const side = Math.min(width, height)
  if (!side || width * height > LARGEST) return undefined
  const canvas = h('canvas', { width: SIDE, height: SIDE })
  const middle = [(width - side) / 2, (height - side) / 2, side, side]
  canvas.getContext('2d').drawImage(image, ...middle, 0, 0, SIDE, SIDE)
  return canvas.toDataURL('image/webp')
}
