import { after, describe, test } from 'node:test'
import type { Shell } from '../shell.ts'
import { behaviours, patience } from './behaviours.ts'
import type { Hands } from './hands.ts'

interface World {
  readonly shell: Shell
  readonly hands: Hands
  end?(): Promise<void>
}

/** Runs every behaviour, in order, on one shell. */
export function testBehaviours(name: string, open: () => Promise<World>) {
  describe(name, () => {
    const opened = open()
    after(async () => (await opened).end?.())
    for (const [behaviour, run] of Object.entries(behaviours)) {
      test(behaviour, { timeout: 2 * patience }, async () => {
        const { shell, hands } = await opened
        const off = shell.life.on('no-windows', () => {})
        try {
          await run(shell, hands)
        } finally {
          for (const window of shell.windows.all()) if (window.alive()) window.destroy()
          off()
        }
      })
    }
  })
}
