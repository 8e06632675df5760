import { fact, group, live, toggle } from '../shared/controls.js'
import { own } from '../shared/elements.js'

/** What bots of the person's Clouds may use of this computer, as `lent` tells. Nothing while there is none that may. */
export const lentToClouds = ({ computerSharing: sharing }, lent) =>
  live(lent, Boolean, (isLent) => [isLent && groupOf(sharing, lent)])

/** Whether bots may do all the same with `other`, which this folder lies in. */
const isWithin = ({ path, write }, other) =>
  (other.write || !write) && ['/', '\\'].some((next) => path.startsWith(other.path + next))

function groupOf({ lendCommands, lendChrome }, lent) {
  /** The tray and the other pages change it, too. */
  const follows = (name, about, what, change) =>
    toggle(name, {
      about,
      read: async () => (await lent.state())?.[what],
      change,
      onState: (run) => lent.onState((now) => now && run(now[what])),
    })
  const facts = (draw) =>
    live(
      lent,
      (now) => now,
      (now) => {
        const state = (isLent, words = 'Lent') => (!isLent ? 'Not lent' : now.paused ? 'Paused' : words)
        return now ? draw(now, state) : []
      },
    )
  return group(
    'What your Clouds may use here',
    'So may a server where your bots live. “Pause” ends all of it at once.',
    facts(({ folders }, state) =>
      folders
        .filter((one) => !folders.some((other) => isWithin(one, other)))
        .map(({ name, path, write, home }) =>
          fact(home ? 'Your home folder' : own(name), state(true, write ? 'Read and change' : 'Read only'), own(path)),
        ),
    ),
    follows(
      'Run commands',
      'Their bots can then do all that you can do here.',
      'commands',
      async (on) => (await lendCommands(on))?.commands === true,
    ),
    facts(({ screen, internet, ownBrowsers }, state) => [
      fact('Your apps and screen', state(screen), !screen && 'See “Apps and screen” below.'),
      fact('Your internet connection', state(internet), 'Websites, and what runs on this computer and your network.'),
      fact(
        'Browsers for their bots',
        internet && !ownBrowsers ? 'Not on this computer' : state(ownBrowsers),
        'They run here unseen, and have neither your files nor your sign-ins.',
      ),
    ]),
    follows(
      'Your own Chrome',
      'With all that you are signed in to. Chrome itself must allow remote debugging.',
      'chrome',
      async (on) => (await lendChrome(on))?.chrome === true,
    ),
  )
}
