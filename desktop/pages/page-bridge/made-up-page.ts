import { compileFunction } from 'node:vm'
import type { BridgeWorld } from '../../../platform/hub.ts'
import { bridgeScript } from './bridge-script.ts'
import { LOCAL_ORIGIN_SWITCH } from './page-switches.ts'

const localOrigin = 'http://127.0.0.1:8799'
export const remoteOrigin = 'https://cloud.example'

type Members = Record<string, Record<string, unknown> | undefined>

export interface PageOptions {
  readonly origin?: string
  readonly path?: string
  readonly switches?: readonly string[]
  /** What the main process answers while the page waits; it fails for the rest. */
  readonly now?: Readonly<Record<string, unknown>>
  /** What it answers otherwise; an error is its refusal. */
  readonly answers?: Readonly<Record<string, unknown>>
}
export type MadeUpPage = ReturnType<typeof openPage>

/** Opens a made-up document in which the bridge script runs as it is sent to pages. */
export function openPage(options: PageOptions = {}) {
  const { origin = localOrigin, path = '/', switches = [], now = {}, answers = {} } = options
  const sent: unknown[][] = []
  const asked: string[] = []
  const ears = new Map<string, Set<(...values: unknown[]) => void>>()
  const listeners: { name: string; run: (event: { isTrusted: boolean }) => void }[] = []
  const stored = new Map<string, string>()
  const world = {
    location: { origin, pathname: path },
    localStorage: { getItem: (key: string) => stored.get(key) ?? null },
    document: { documentElement: { style: { zoom: '' } }, adoptedStyleSheets: [] as { rules: string }[] },
    CSSStyleSheet: class {
      rules = ''
      replaceSync(rules: string) {
        this.rules = rules
      }
    },
    devicePixelRatio: 1,
    addEventListener: (name: string, run: () => void) => listeners.push({ name, run }),
  }
  const page = { acts: false, fwb: {} as Members }
  const shell: BridgeWorld = {
    switches: [`${LOCAL_ORIGIN_SWITCH}${localOrigin}`, ...switches],
    expose: (name, value) => Object.assign(page, { [name]: value }),
    async call(channel, ...values) {
      sent.push([channel, ...values])
      const answer = answers[channel]
      if (answer instanceof Error) throw new Error(`Error invoking remote method '${channel}': ${answer}`)
      return answer
    },
    callNow(channel) {
      asked.push(channel)
      if (!(channel in now)) throw new Error('refused')
      return now[channel]
    },
    tell: (channel, ...values) => void sent.push([channel, ...values]),
    on(channel, run) {
      const ofChannel = ears.get(channel) ?? new Set()
      ears.set(channel, ofChannel.add(run))
      return () => void ofChannel.delete(run)
    },
    personActs: () => page.acts,
    pathOf: () => {
      throw new Error('no file')
    },
  }
  const script = compileFunction(`'use strict'; ${bridgeScript('linux')}`, ['shell'], { contextExtensions: [world] })
  script(shell)

  const dispatch = (event: string, isTrusted = true) => {
    for (const { name, run } of listeners) if (name === event) run({ isTrusted })
  }

  return Object.assign(page, {
    world,
    stored,
    /** Every message to the main process since the last look. */
    sent: () => sent.splice(0),
    asked: () => asked.splice(0),
    hears: (channel: string) => ears.get(channel)?.size ?? 0,
    tell(channel: string, ...values: unknown[]) {
      for (const run of [...(ears.get(channel) ?? [])]) run(...values)
    },
    resize: () => dispatch('resize'),
    /** The person, or else a script of the page's, clicks something on it. */
    click: (isTrusted = true) => dispatch('click', isTrusted),
  })
}
