import { fact, group, live, toggle } from '../shared/controls.js'

/** What browsers of My Cloud may use of this computer, as `lent` tells. Nothing while there is none that may. */
export function cloudBrowsing({ lendChrome }, lent) {
  return live(
    lent,
    (now) => now,
    (now) => (now ? [groupOf(now)] : []),
  )

  function groupOf({ internet, ownBrowsers, chrome, paused }) {
    const state = (isLent) => (!isLent ? 'Not lent' : paused ? 'Paused' : 'Lent')
    return group(
      'My Cloud’s browsers',
      'They can go online through this computer.',
      fact('Your internet connection', state(internet), 'Websites, and what runs on this computer and your network.'),
      fact(
        'Browsers for its bots',
        ownBrowsers ? state(true) : 'Not on this computer',
        'They run here unseen, and have neither your files nor your sign-ins.',
      ),
      toggle('Your own Chrome', {
        about: 'With all that you are signed in to. Chrome itself must allow remote debugging.',
        read: () => chrome,
        change: async (on) => (await lendChrome(on))?.chrome === true,
      }),
    )
  }
}
