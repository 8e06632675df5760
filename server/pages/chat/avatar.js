import { h } from '../shared/elements.js'
import { picture } from '../shared/picture.js'

/** All else there is the owner's to ask for, and some of it keeps a picture waiting for ever, and with it all that the page asks. */
const PICTURE = /^(\/api\/attachments\/[\w-]+\.\w+$|data:image\/(png|jpeg|gif|webp)[;,])/

/** Where a bot's picture is; nothing for one without. */
export const pictureOf = ({ avatarUrl }) => (PICTURE.test(avatarUrl) ? avatarUrl : undefined)

/** A bot's picture, or its initial on a colour that stays its own. */
export function avatar({ id, name, avatarUrl }) {
  const src = pictureOf({ avatarUrl })
  if (src) return picture({ class: 'avatar', src, alt: '' })
  const face = h('span', { class: 'avatar', 'aria-hidden': 'true' }, [...name][0].toUpperCase())
  let hue = 150
  for (const letter of id) hue = (hue * 31 + letter.codePointAt(0)) % 360
  face.style.setProperty('--hue', hue)
  return face
}
