import { once } from 'node:events'
import { createServer } from 'node:net'

/** The first of these ports of this computer that no program has. */
export async function firstFreePort(ports: readonly number[]): Promise<number | undefined> {
  for (const port of ports) if (await isFree(port)) return port
  return undefined
}

async function isFree(port: number): Promise<boolean> {
  const taker = createServer().listen(port, '127.0.0.1')
  return once(taker, 'listening')
    .then(
      () => true,
      () => false,
    )
    .finally(() => taker.close())
}
