import { action, attempt, group } from '../shared/controls.js'

/** Such as while the person has paused it. All else, the desktop says in words for them. */
const REASONS = { 'Computer sharing is off': 'This computer isn’t lent now. “Lending” in these Settings says why.' }

/** On the page of a person's own Cloud: what its bots may use on the computer that shows this page. */
export const filesOfComputer = ({ pickFolder }) =>
  group(
    undefined,
    undefined,
    action(
      'A folder on this computer',
      'Share…',
      async () => {
        const { value: picked, trouble } = await attempt(pickFolder)
        if (trouble) throw new Error(REASONS[trouble] ?? trouble)
        if (!picked) return ''
        return picked.write ? `Bots here can use ${picked.name}.` : `Bots here can read ${picked.name}.`
      },
      { about: 'Bots here can then work with what is in it.' },
    ),
  )
