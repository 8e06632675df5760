import { h } from '../shared/elements.js'
import { picture } from '../shared/picture.js'
import { ask } from '../shared/server.js'
import { draftPictures, keepPictures } from './unsent.js'

const TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** Pictures for the next message: chosen, pasted or dropped. The server has each at once, and the message names it. */
export function createPictures({ thread, at, trouble, goOn }) {
  const element = h('div', { class: 'pictures' })
  const field = h('input', { type: 'file', accept: TYPES.join(), multiple: true, hidden: true })
  field.addEventListener('change', () => {
    add([...field.files])
    field.value = ''
    goOn()
  })
  const button = h(
    'button',
    { type: 'button', class: 'quiet', 'aria-label': 'Add a picture', onclick: () => field.click() },
    '+',
  )

  const draw = () =>
    element.replaceChildren(
      ...draftPictures(thread).map((name) => {
        const leaveOut = () => {
          keepPictures(
            thread,
            draftPictures(thread).filter((one) => one !== name),
          )
          draw()
          // The keyboard was at what is gone now.
          goOn()
        }
        const says = 'Leave this picture out'
        return h(
          'button',
          { type: 'button', class: 'quiet', title: says, 'aria-label': says, onclick: leaveOut },
          // Where the draft moved with its bot, they may have stayed behind.
          picture({ src: `${at}/api/attachments/${encodeURIComponent(name)}`, alt: 'This picture isn’t here' }),
        )
      }),
    )

  async function add(files) {
    trouble('')
    for (const file of files) {
      if (!TYPES.includes(file.type)) {
        trouble('Only pictures can go with a message: PNG, JPEG, GIF or WebP.')
        continue
      }
      try {
        const { path } = await ask(`POST ${at}/api/attachments`, file)
        // Messages know it by its name alone.
        keepPictures(thread, [...draftPictures(thread), path.split('/').at(-1)])
      } catch (error) {
        trouble(`The picture wasn’t added: ${error.message}`)
      }
    }
    draw()
  }

  return {
    element,
    controls: [field, button],
    /** For what somebody pastes or drops. True once there was a file in it. */
    take({ files }) {
      if (files.length > 0) add([...files])
      return files.length > 0
    },
    draw,
  }
}
