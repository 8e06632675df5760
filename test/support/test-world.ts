import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import { openWorld } from '../../server/world.ts'
import { createMadeUpClock } from './made-up-clock.ts'

/** A world without sockets, in made-up time. */
export async function openTestWorld(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'world-'))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const clock = createMadeUpClock()
  await clock.pass(1)
  const world = await openWorld({ home, clock, sockets: false })
  t.after(world.close)
  return { world, clock }
}
