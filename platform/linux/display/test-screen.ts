import { type ChildProcess, spawn } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import x11 from 'x11'
import { type Display, openDisplay } from './display.ts'

/**
 * A screen of its own for one test file, so that tests running side by side don't take the keyboard from each other.
 * `DISPLAY` names it from then on.
 */
export async function startScreen({ manager = false } = {}) {
  const started: ChildProcess[] = []
  // Chosen by chance: test runs that can't see each other's servers would all take the first free number.
  const name = `:${randomInt(10_000, 50_000)}`
  const server = spawn('Xvfb', [name, '-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  started.push(server)
  // A test that fails stops nothing itself.
  process.once('exit', () => {
    for (const child of started) child.kill()
  })
  await once(server.stdio[3] as Readable, 'data')
  process.env.DISPLAY = name
  const display = await openDisplay({ log: console.error })
  if (manager) await startManager(display, started)

  return {
    display,
    async stop() {
      display.close()
      for (const child of started.reverse()) {
        child.kill()
        if (child.exitCode === null && child.signalCode === null) await once(child, 'exit')
      }
    },
  }
}

async function startManager({ X, root, on }: Display, started: ChildProcess[]) {
  started.push(spawn('openbox', ['--sm-disable'], { stdio: 'ignore' }))
  // A window manager overlooks windows that want to be shown while it starts, so one window tries until it is framed.
  const first = X.AllocID()
  let framed = false
  X.CreateWindow(first, root, 0, 0, 10, 10, 0, 0, 0, 0, { eventMask: x11.eventMask.StructureNotify })
  on(first, ({ name }) => {
    framed ||= name === 'ReparentNotify'
  })
  await until(
    () => {
      X.MapWindow(first)
      return framed
    },
    (done) => done,
  )
  X.DestroyWindow(first)
}

/**
 * Waits until the answer is what the test expects, and fails with the last answer when it never is. What takes a while is
 * asked for less often, since each look can keep a page, the engine and this process busy.
 */
export async function until<Value>(
  ask: () => Value | Promise<Value>,
  right: (value: Value) => boolean,
): Promise<Value> {
  const start = Date.now()
  for (;;) {
    const value = await ask()
    if (right(value)) return value
    const waited = Date.now() - start
    if (waited > 180_000) throw new Error(`Still ${JSON.stringify(value)}`)
    await new Promise((next) => setTimeout(next, Math.min(10 + waited / 10, 100)))
  }
}
