import type { Machine } from './update-routes.ts'

/** What a test says of a machine, and changes while a run goes on. */
export interface MadeUpMachine {
  version: string
  latest: string
  /** The chats that run there, at each count from now on. The last one stays. */
  chats: number[]
  run?: { outcome: string; at: number; reason?: string } | undefined
  isSilent?: boolean
  engines?: { name: string; current: string; latest: string; state: string; reason?: string }[]
  isHeld?: boolean
  /** Answers in place of the machine, by method and path; nothing leaves it to the machine. */
  instead: Record<string, () => Response | undefined>
}

/** A server that updates itself as it is told, without a network. */
export function madeUpMachine(
  about: Partial<MadeUpMachine> = {},
  now: () => number = () => 0,
): MadeUpMachine & Machine & { readonly asked: string[] } {
  const asked: string[] = []
  const self = {
    ...{ version: '0.0.8', latest: '0.0.9', chats: [0], instead: {}, origin: 'https://zelk.example', asked },
    ...about,
    async fetch(url: string, { method = 'GET' }: RequestInit) {
      const { pathname } = new URL(url)
      const what = `${method} ${pathname.split('/').slice(-2).join('/')}`
      asked.push(what)
      const instead = self.instead[what]?.()
      if (instead) return instead
      if (self.isSilent) throw new TypeError('fetch failed')
      return Response.json(...(answers[what]?.() ?? [{}, { status: 404 }]))
    },
  } as MadeUpMachine & Machine & { readonly asked: string[] }
  const status = () => ({ mode: 'button', current: self.version, activeTurns: self.chats[0], run: self.run })
  const engines = () => {
    const activeTurns = self.chats.length > 1 ? self.chats.shift() : self.chats[0]
    return { running: false, activeTurns, engines: self.engines ?? [] }
  }
  const answers: Record<string, () => [unknown, ResponseInit?]> = {
    'GET updates/check': () => [
      { current: self.version, latest: self.latest, available: self.version !== self.latest },
    ],
    'GET updates/server': () => [status()],
    'POST updates/server'() {
      self.run = { outcome: 'requested', at: now() }
      return [{ status: status() }, { status: 202 }]
    },
    'GET updates/engines': () => [engines()],
    'POST updates/engines': () => [engines()],
    'POST updates/hold'() {
      self.isHeld = true
      return [{ held: true }]
    },
    'DELETE updates/hold'() {
      self.isHeld = false
      return [{}]
    },
    'GET marlzelk/environment': () => [{ environmentId: 'one', version: self.version }],
  }
  return self
}
