import { once } from 'node:events'
import { createServer } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * Files of tests run side by side, but every app wants the same few ports. Whoever imports this waits for its turn, and
 * has it until its process ends.
 */
const turn = createServer().unref()
for (;;) {
  // A name that the system keeps only for as long as somebody listens there.
  const taken = await Promise.race([
    once(turn.listen('\0marlzelk-app-tests'), 'listening').then(() => false),
    once(turn, 'error').then(() => true),
  ]).catch(() => true)
  if (!taken) break
  await sleep(200)
}
