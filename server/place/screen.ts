import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import * as v from 'valibot'
import { identityOf, isSameFile } from '../../desktop/lending/computer-control/linux/file-identity.ts'
import type { Clock } from '../clock.ts'
import type { Deed } from './deeds.ts'
import { type Driver, openDriver } from './driver-client.ts'
import { createScreenLock } from './screen-lock.ts'

const grant = v.object({ type: v.literal('marlzelk:local-computer'), connection: v.unknown() })
const reachable = v.object({
  status: v.literal('ready'),
  driver: v.object({ path: v.string(), fileIdentity: v.unknown() }),
  mcp: v.object({
    command: v.string(),
    args: v.array(v.string()),
    env: v.record(v.string(), v.string()),
  }),
})
const seen = v.object({
  windows: v.array(v.object({ window_id: v.number(), pid: v.number(), title: v.string(), app_name: v.string() })),
})

/** Slowly enough for the person to see it, and to stop it. */
const LETTER_MS = 40
const HOLD_EVERY_MS = 1_000

export type Screen = ReturnType<typeof createScreen>

/** This computer's screen, as its own bots use it. They learn the way from the desktop, and only while the person allows it. */
export function createScreen(clock: Clock) {
  const lock = createScreenLock(clock)
  let connection: unknown

  /** Has the screen to itself for as long as the work takes. */
  async function alone<Done>(work: () => Promise<Done>): Promise<Done> {
    const job = randomUUID()
    const busy = lock.take(job)
    if (busy) throw new Error(busy)
    const renewal = setInterval(() => lock.take(job), HOLD_EVERY_MS)
    try {
      return await work()
    } finally {
      clearInterval(renewal)
      lock.give(job)
    }
  }

  /** For as long as a bot's wish takes. */
  const using = (work: (driver: Driver, windows: v.InferOutput<typeof seen>['windows']) => Promise<string>) =>
    alone(async () => {
      if (!v.is(reachable, connection))
        throw new Error('this computer’s screen can’t be used. Settings, Lending says why.')
      const { path, fileIdentity } = connection.driver
      // Whoever exchanged it since the desktop looked could have anything done here.
      if (!isSameFile(fileIdentity, identityOf(statSync(path, { bigint: true }))))
        throw new Error('the driver has changed.')
      const driver = await openDriver(connection.mcp)
      try {
        const { windows } = v.parse(seen, await driver.call('list_windows', { on_screen_only: true }))
        return await work(driver, windows)
      } finally {
        driver.close()
      }
    })
  const nameOf = ({ title, app_name: program }: { title: string; app_name: string }) => title || program

  const isOn = () => v.is(reachable, connection)
  /** `browses` tells which bots have a browser of their own open. */
  const deeds = (browses: (bot: string) => boolean): readonly Deed[] => [
    {
      told: /^look[.!]?$/i,
      isMeant: ({ bot }) => isOn() && !browses(bot),
      does: async () => ({
        says: await using(async (_, windows) =>
          windows.length ? `I see ${windows.map(nameOf).join(', ')}.` : 'I see no windows.',
        ),
      }),
    },
    {
      told: /^type (.+) into (.+?)[.!]?$/is,
      isMeant: ({ bot }) => isOn() || !browses(bot),
      does: async (_, text = '', where = '') => ({
        says: await using(async (driver, windows) => {
          const isMeant = ({ title, app_name: program }: { title: string; app_name: string }) =>
            `${title} ${program}`.toLowerCase().includes(where.toLowerCase())
          const window = windows.find(isMeant)
          if (!window) throw new Error(`I see no window named ${where}.`)
          const { pid, window_id } = window
          const type = (delivery_mode: string) =>
            driver.call('type_text', { pid, window_id, text, delay_ms: LETTER_MS, delivery_mode })
          // Some windows take what is typed only while they are in front.
          await type('background').catch((error: Error) => {
            if (!error.message.includes('delivery_mode')) throw error
            return type('foreground')
          })
          return `I typed “${text}” into ${nameOf(window)}.`
        }),
      }),
    },
  ]

  return {
    lock,
    deeds,
    /** Hears over the private port how to reach the driver, or that nobody may. */
    learn(message: unknown) {
      if (v.is(grant, message)) connection = message.connection
    },
  }
}
