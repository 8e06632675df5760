import { h, own } from './elements.js'
import { closesForAMoment } from './moment.js'

const AGAIN_MS = 2_000
/** A computer that is off answers nothing at all, which takes long to be sure of. */
const SLOW_MS = 2_000

/** Takes this app back to the bots on this computer. */
export async function disconnect(remoteClient) {
  await remoteClient.disconnect()
  closesForAMoment('Back to this computer', 'The app closes for a moment and opens again with the bots here.')
}

/** What the other computer answers at the page's start. Until it does, the page says so, and has the way back. */
export async function onceThere(remoteClient, ask) {
  const { serverName } = await remoteClient.state()
  const [title, line] = [h('h1', { role: 'status' }), h('p', { class: 'soft' })]
  const back = h('button', { class: 'quiet', onclick: () => disconnect(remoteClient) }, 'Back to this computer')
  const screen = h('div', { class: 'moment' }, title, line, back)
  let told
  function tell(what, more) {
    if (told === what) return
    told = what
    title.replaceChildren(own(serverName), what)
    line.textContent = more
    if (!screen.isConnected) document.body.append(screen)
  }
  const cantBeReached = () => tell(' can’t be reached', 'This page goes on by itself once that computer is back.')

  for (;;) {
    const slow = setTimeout(cantBeReached, SLOW_MS)
    try {
      const answers = await ask()
      screen.remove()
      return answers
    } catch ({ status }) {
      if (status === 401) tell(' doesn’t let this computer in any more', 'Go back, and connect with a new code.')
      else cantBeReached()
    } finally {
      clearTimeout(slow)
    }
    await new Promise((next) => setTimeout(next, AGAIN_MS))
  }
}
