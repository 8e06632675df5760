import type { Hands } from '../contract/hands.ts'
import { testBehaviours } from '../contract/run.ts'
import { createMemoryShell } from './shell.ts'

testBehaviours('the shell in memory', async () => {
  const { shell, inside, person, web, seen } = createMemoryShell()
  const site = (path: string) => `http://127.0.0.1:4000${path}`
  const elsewhere = (path: string) => `http://localhost:4001${path}`
  const dead = 'http://127.0.0.1:6000/'
  for (const path of ['/a', '/b', '/report.txt']) web.redirect(site(`/moved${path}`), site(path))
  web.hold(site('/silent'))
  web.fail(dead, 'ERR_UNSAFE_PORT')

  const hands: Hands = {
    site,
    elsewhere,
    dead,
    headers(path) {
      const request = web.requests.findLast(({ url }) => url === site(path))
      return request && Object.fromEntries(request.headers)
    },
    bridge: '',
    call: (page, channel, ...values) => inside(page).call(channel, ...values),
    callNow: async (page, channel, ...values) => inside(page).callNow(channel, ...values),
    tell: async (page, channel, ...values) => inside(page).tell(channel, ...values),
    heard: async (page) => inside(page).received.filter(([channel]) => channel === 'news'),
    switches: async (page) => inside(page).switches,
    follow: (page, url) => inside(page).follow(url),
    moveWithin: async (page, url) => inside(page).moveWithin(url),
    openWindow: async (page, url) => void (await inside(page).open(url)),
    setTitle: async (page, text) => inside(page).setTitle(text),
    moveFrame: (page, first, second) => inside(page).addFrame(first).follow(second),
    askToNotify: (page) => inside(page).ask('notifications'),
    fetch: (page, url) =>
      inside(page)
        .fetch(url)
        .then(
          ({ status }) => status,
          () => 'failed',
        ),
    crash: async (page) => inside(page).crash(),
    answer: async (button) => void (await person.answer(button)),
    choose: person.choose,
    startEcho() {
      const child = shell.startChild('echo', { name: 'echo', env: {} })
      const program = seen.children.at(-1)
      program?.listen((message: unknown) => (message === 'end' ? program.exit(7) : program.post(message)))
      return child
    },
    exits: () => seen.exits,
  }
  return { shell, hands }
})
