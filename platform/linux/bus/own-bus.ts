import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { TestContext } from 'node:test'
import dbus, { type InterfaceDefinition } from 'dbus-native'
import { type Bus, createBus } from './bus.ts'

/** A message bus on which nothing runs but what whoever starts it adds, such as a test. */
export async function startOwnBus(t: Pick<TestContext, 'after'>) {
  const folder = mkdtempSync(join(tmpdir(), 'own-bus-'))
  const config = join(folder, 'bus.conf')
  writeFileSync(
    config,
    `<busconfig><type>session</type><listen>unix:path=${folder}/socket</listen><auth>EXTERNAL</auth>
    <policy context="default"><allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/></policy>
    <limit name="max_match_rules_per_connection">50</limit></busconfig>`,
  )
  const daemon = spawn('dbus-daemon', ['--nofork', '--print-address', `--config-file=${config}`], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const address = await new Promise<string>((settle, fail) => {
    daemon.on('error', fail)
    daemon.stdout.once('data', (line: Buffer) => settle(line.toString().trim()))
  })
  const log: string[] = []
  const open: { close(): Promise<void> }[] = []
  t.after(async () => {
    for (const connection of open) await connection.close()
    daemon.kill()
    rmSync(folder, { recursive: true, force: true })
  })

  return {
    address,
    folder,
    log,
    stop: () => void daemon.kill(),
    /** The bus as the app sees it. */
    connect(): Bus {
      const bus = createBus({ address, log: (line) => log.push(line) })
      open.push(bus)
      return bus
    },
    /** A stand-in for one of the desktop's services, with its objects by path. */
    async serve(name: string, objects: Record<string, InterfaceDefinition>) {
      const connection = dbus.sessionBus({ busAddress: address })
      open.push(connection)
      const faces = Object.entries(objects).map(([path, definition]) => {
        const face = dbus.defineInterface(definition)
        connection.exportInterface(face.impl, path, face.descriptor)
        return { path, face }
      })
      await connection.requestName(name, 0)
      return {
        connection,
        /** Sends a signal of the object's interface. */
        emit(path: string, member: string, ...values: unknown[]) {
          faces.find((one) => one.path === path)?.face.emit[member]?.(...values)
        },
        stop: () => connection.close(),
      }
    },
  }
}

/** For tests: settles with the first answer that isn't undefined or false. */
export async function until<T>(look: () => T | undefined | false): Promise<T> {
  for (;;) {
    const found = look()
    if (found !== undefined && found !== false) return found as T
    await new Promise((next) => setTimeout(next, 5))
  }
}
