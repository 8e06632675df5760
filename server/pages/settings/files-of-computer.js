import { action, group } from '../shared/controls.js'

/** On the page of a person's own Cloud: what its bots may use on the computer that shows this page. */
export const filesOfComputer = ({ pickFolder }) =>
  group(
    undefined,
    undefined,
    action(
      'A folder on this computer',
      'Share…',
      async () => {
        const picked = await pickFolder()
        if (!picked) return ''
        return picked.write ? `Bots here can use ${picked.name}.` : `Bots here can read ${picked.name}.`
      },
      { about: 'Bots here can then work with what is in it.' },
    ),
  )
