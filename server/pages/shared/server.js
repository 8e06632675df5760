/** The server understood, and said no. */
export class Refusal extends Error {
  constructor(message, status) {
    super(message)
    this.status = status
  }
}

/** Under way, or done for a page that is about to load again. */
let repair

/** Asks this page's server, such as `ask('POST /api/bots', { name })`. Fails with a sentence for the person. */
export async function ask(route, body) {
  const [method, path] = route.split(' ')
  const sent = body && { headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
  const response = await fetch(path, { method, ...sent }).catch(() => {
    throw new Error('The server can’t be reached.')
  })
  if (response.status === 401 && path !== '/api/auth/pair') signIn()
  if (response.ok && path.startsWith('/api/')) repair = undefined
  const answer = await response.json().catch(() => ({}))
  if (!response.ok) throw new Refusal(answer.error ?? `The server answered ${response.status}.`, response.status)
  return answer
}

/** The desktop signs its windows in anew, and shows this page again. Where it can't, a code does. */
async function signIn() {
  const next = location.pathname + location.search
  if (next.startsWith('/pair')) return
  repair ??= globalThis.fwb?.home?.repair() ?? Promise.reject()
  const isRepaired = repair.then(
    () => true,
    () => false,
  )
  if (await isRepaired) return
  location.replace(next === '/' ? '/pair' : `/pair?next=${encodeURIComponent(next)}`)
}

/** Hears what changes on the server for as long as the page is open, and tells whether it is within reach. */
export async function follow({ heard, connected }) {
  let pause = 0
  const reached = () => {
    pause = 0
    connected(true)
  }
  for (;;) {
    const status = await listen({ heard, reached }).catch(() => 0)
    connected(false)
    pause = Math.min(pause * 2 || 500, 30_000)
    // A Cloud that sleeps would be woken by every further request, so only the person makes one.
    await (status === 503 ? personActs() : new Promise((done) => setTimeout(done, pause)))
  }
}

async function listen({ heard, reached }) {
  const { ok, status, body } = await fetch('/api/events', { headers: { 'x-kiv-background': '1' } })
  if (status === 401) signIn()
  if (!ok) return status
  reached()
  let rest = ''
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + text).split('\n')
    rest = lines.pop()
    for (const line of lines) if (line) heard(JSON.parse(line))
  }
  return status
}

const personActs = () =>
  new Promise((done) => {
    for (const name of ['keydown', 'pointerdown']) addEventListener(name, done, { once: true })
  })

/** Never runs twice at a time. What is asked for meanwhile is one more run. */
export function oneAtATime(run) {
  let running
  let again
  return () => {
    if (running) {
      again ??= running.catch(() => {}).then(begin)
      return again
    }
    return begin()
  }
  function begin() {
    again = undefined
    running = run().finally(() => {
      running = undefined
    })
    return running
  }
}
