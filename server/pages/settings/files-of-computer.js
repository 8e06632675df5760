import { action, entry, group } from '../shared/controls.js'

const NOT_SHOWN = {
  missing: 'It isn’t there any more.',
  invalid: 'Bots here can’t use this file, or it isn’t on this computer.',
}

/** On the page of a person's own Cloud: what its bots may use on the computer that shows this page. */
export const filesOfComputer = ({ reveal, pickFolder }) =>
  group(
    'Files on this computer',
    undefined,
    entry(
      'A file that a bot has named',
      'Show',
      async ({ path }) => {
        const trouble = NOT_SHOWN[await reveal(path)]
        if (trouble) throw new Error(trouble)
        return ''
      },
      { path: 'Path' },
    ),
    action('A folder for bots here', 'Choose…', async () => {
      const picked = await pickFolder()
      if (!picked) return ''
      return picked.write ? `Bots here can use ${picked.name}.` : `Bots here can read ${picked.name}.`
    }),
  )
