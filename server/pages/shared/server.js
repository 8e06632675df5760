/** The server understood, and said no. */
class Refusal extends Error {
  constructor(message, status) {
    super(message)
    this.status = status
  }
}

/** Under way, or done for a page that is about to load again. */
let repair

/** For what any server answers at once. A network that was cut tells nobody, and the next request would wait for this one. */
export const AT_ONCE_MS = 30_000

/**
 * Asks this page's server, such as `ask('POST /api/bots', { name })`, or sends a file, until the signal. Fails with a
 * sentence for the person, also where no answer begins within `patienceMs`.
 */
export async function ask(route, body, signal, patienceMs) {
  const [method, path] = route.split(' ')
  // Some place may have made up an id that leads elsewhere, and what is asked there is the owner's wish.
  if (new URL(path, location.origin).pathname !== path.split('?')[0]) throw new Refusal('there is no such thing', 404)
  const isFile = body instanceof Blob
  const type = isFile ? body.type : 'application/json'
  const sent = body && { headers: { 'content-type': type }, body: isFile ? body : JSON.stringify(body) }
  const silence = new AbortController()
  const patience = patienceMs && setTimeout(() => silence.abort(), patienceMs)
  const ends = signal ? AbortSignal.any([signal, silence.signal]) : silence.signal
  const response = await fetch(path, { method, signal: ends, ...sent }).catch(() => {
    throw new Error('The server can’t be reached.')
  })
  clearTimeout(patience)
  // Another place's answer says nothing about who is signed in here.
  if (response.status === 401 && path !== '/api/auth/pair' && !path.startsWith('/api/in-place/')) signIn()
  if (response.ok && path.startsWith('/api/')) repair = undefined
  const answer = await response.json().catch(() => ({}))
  if (!response.ok) throw new Refusal(answer.error ?? `The server answered ${response.status}.`, response.status)
  return answer
}

/** The desktop signs its windows in anew, and shows this page again. Where it can't, a code does. */
async function signIn() {
  // Only a new code does, typed in this computer's own app.
  if (globalThis.fwb?.remoteClient?.active) return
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

/** In letters. Who sends more without an end would have the page do nothing else. */
const LONGEST_LINE = 2 ** 23

let way = new AbortController()
/**
 * The network has changed, or a request has got nowhere: whatever is listened to may have ended without a word. It is asked
 * for anew, and tells by that when the server is within reach.
 */
export function listenAnew() {
  way.abort()
  way = new AbortController()
}
addEventListener('online', listenAnew)

/**
 * Hears what changes on the server, or on another place that it forwards to, until the signal: and tells whether it is
 * within reach, or `sleeps`. `refused` puts right what keeps the page out, and `mayAsk` settles once it may try again.
 */
export async function follow({ at = '', heard, connected, refused = signIn, mayAsk = unlessAsleep, signal }) {
  let pause = 0
  const reached = () => {
    pause = 0
    connected(true)
  }
  while (!signal?.aborted) {
    const { signal: anew } = way
    const ends = signal ? AbortSignal.any([signal, anew]) : anew
    const { status, sleeps } = await listen({ at, heard, reached, signal: ends }).catch(() => ({}))
    if (signal?.aborted) return
    if (!anew.aborted) connected(false, sleeps)
    if (status === 401 || status === 511) await refused(status)
    pause = Math.min(pause * 2 || 500, 30_000)
    await new Promise((done) => {
      setTimeout(done, pause)
      way.signal.addEventListener('abort', done, { once: true })
    })
    await mayAsk(status)
  }
}

/** A Cloud that sleeps would be woken by every further request, so only the person makes one. */
const unlessAsleep = (status) => status === 503 && personActs()

/** The first word comes at once from a server within reach. */
const FIRST_WORD_MS = 10_000

async function listen({ at, heard, reached, signal }) {
  const silence = new AbortController()
  const patience = setTimeout(() => silence.abort(), FIRST_WORD_MS)
  const ends = AbortSignal.any([signal, silence.signal])
  const asked = fetch(`${at}/api/events`, { headers: { 'x-kiv-background': '1' }, signal: ends })
  const answer = await asked.finally(() => clearTimeout(patience))
  const { ok, status, headers, body } = answer
  if (!ok) return { status, sleeps: headers.get('x-kiv-cloud-power') === 'asleep' }
  reached()
  let rest = ''
  for await (const text of body.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + text).split('\n')
    rest = lines.pop()
    if (rest.length > LONGEST_LINE) throw new Error('a line without an end')
    for (const line of lines) if (line) heard(JSON.parse(line))
  }
  return { status }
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
