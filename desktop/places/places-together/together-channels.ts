import type { Hub, Sender } from '../../../platform/hub.ts'
import { text } from '../rail/rail-askers.ts'
import { type BotHome, isServerKey } from './listed-bots.ts'
import type { PlacesTogether } from './places-together.ts'

/** One question of pages: its channel, and the answer for the page that asks. */
type Row = readonly [channel: string, answer: (asking: BotHome, ...sent: unknown[]) => unknown]

const yes = (value: unknown) => value === true
const server = (value: unknown) => (isServerKey(value) ? value : undefined)

/** What this computer's page and My Cloud's own may ask of the one list. Every other page learns nothing. */
export function installPlacesTogether({
  hub,
  asking,
  rail,
  together,
}: {
  hub: Pick<Hub, 'answer'>
  /** Which of the two pages a question comes from. */
  asking: (from: Sender) => 'local' | 'cloud' | undefined
  /** Whether a circle's menu can stand on the page that asks. */
  rail: (from: Sender) => boolean
  together: PlacesTogether
}) {
  const rows: readonly Row[] = [
    ['places-together:state', together.state],
    ['places-together:set', (page, on, from) => together.set(page, yes(on), { listOnly: from === 'notice' })],
    ['places-together:notice-shown', together.noticeShown],
    ['places-together:notice-done', together.noticeDone],
    ['places-together:place', (page, key, on) => together.setPlace(page, text(key), yes(on))],
    ['places-together:place-on-rail', (page, key) => together.placeOnRail(page, text(key))],
    ['places-together:arrange', together.arrange],
    ['places-together:cloud-awake', together.cloudAwake],
    ['places-together:commands', (page, on) => together.setCommands(page, yes(on))],
    ['places-together:commands-between', together.commandsBetween],
    [
      'places-together:set-commands-between',
      (page, from, to, on) => together.setCommandsBetween(page, text(from), text(to), yes(on)),
    ],
    ['places-together:open', (page, bot, place) => together.open(page, text(bot), server(place))],
    ['places-together:open-in-place', openInPlace],
    ['places-together:new-bot-choice', together.newBotChoice],
    ['places-together:new-bot', (page, place) => together.newBot(page, server(place))],
    ['places-together:new-bot-heard', () => together.newBotHeard()],
  ]
  for (const [channel, answer] of rows) {
    hub.answer(channel, (from, ...sent) => {
      const page = asking(from)
      if (!page) throw new Error("Only this computer's page and My Cloud's page list each other's bots.")
      return answer(page === 'cloud' ? 'cloud' : 'computer', ...sent)
    })
  }

  hub.answer('places-together:rail-set', (from, on) => {
    if (!rail(from)) throw new Error("Only the window's rail turns this from a circle's menu.")
    return together.set('computer', yes(on), { listOnly: true }).on
  })

  /** A place's key comes before the bot when there is one. A bot may be called as a place is: a second text tells. */
  function openInPlace(page: BotHome, first: unknown, second: unknown, third: unknown) {
    if (typeof second !== 'string') return together.openInPlace(page, text(first), { fresh: yes(second) })
    return together.openInPlace(page, second, { fresh: yes(third), place: text(first) })
  }
}
