import { readdirSync, readlinkSync } from 'node:fs'
import type { KeptPort } from '../../children.ts'
import { allProcesses } from '../processes.ts'
import { socketTables } from './socket-table.js'

/** How the system writes the addresses on which a socket hears connections to 127.0.0.1. */
const heard = ['0100007F', '00000000', '0'.repeat(32), '0000000000000000FFFF00000100007F']

/**
 * Whether a process takes the connections to a port of this computer. It is found once, at once where it has the port's own
 * socket from the app; after that a look costs some microseconds. A process that has let go of its port never counts again:
 * others may have had it meanwhile.
 */
export function watchListeningSocket(pid: number, port: number, kept?: KeptPort): () => boolean {
  let socket: { readonly descriptor: string; readonly name: string } | undefined
  let lost = false

  return () => {
    if (lost) return false
    socket ??= find()
    if (!socket) return false
    lost = nameOf(socket.descriptor) !== socket.name
    return !lost
  }

  function find() {
    const names = new Set(kept ? [nameOf(`/proc/self/fd/${kept.descriptor}`)] : socketsOn(port))
    const folder = `/proc/${pid}/fd`
    for (const entry of entriesOf(folder)) {
      const descriptor = `${folder}/${entry}`
      const name = nameOf(descriptor)
      if (name && names.has(name)) return { descriptor, name }
    }
    return undefined
  }
}

const socketsOn = (port: number) =>
  listenersOn(port)
    .filter(({ address }) => heard.includes(address))
    .map(({ socket }) => socket)

/** Who listens on a port: at which address, as the system writes it, and as which user. */
export function listenersOn(port: number) {
  const at = port.toString(16).toUpperCase().padStart(4, '0')
  // Only these rows are taken apart: any user's program can have the list hold tens of thousands.
  const rows = [...socketTables()]
    .join('')
    .matchAll(new RegExp(`: (\\w+):${at} \\w+:0000 0A \\S+ \\S+ \\S+ +(\\d+) +\\d+ (\\d+)`, 'g'))
  return Array.from(rows, ([, address = '', user, inode]) => ({
    address,
    user: Number(user),
    socket: `socket:[${inode}]`,
  }))
}

/**
 * Whether a program has this socket that sees the same files as the app. One in a sandbox sees others. Which one it is, is
 * kept: a look at all programs takes some ten milliseconds.
 */
export function isHeldOutside(socket: string): boolean {
  if (nameOf(holders.get(socket) ?? '') === socket) return true
  const [holder] = holdersOf(socket)
  if (holder) holders.set(socket, holder.descriptor)
  return holder !== undefined
}
const holders = new Map<string, string>()

/** Programs that see our files and have this file or socket open. */
export function* holdersOf(name: string) {
  for (const pid of allProcesses().filter(seesOurFiles)) {
    const folder = `/proc/${pid}/fd`
    const found = entriesOf(folder).find((one) => nameOf(`${folder}/${one}`) === name)
    if (found) yield { pid, descriptor: `${folder}/${found}` }
  }
}

/** False for programs in a sandbox, and for those of other users. */
export const seesOurFiles = (pid: number) => {
  ours ??= nameOf('/proc/self/ns/mnt')
  return nameOf(`/proc/${pid}/ns/mnt`) === ours
}
let ours: string | undefined

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // the process is gone
  }
}

function nameOf(descriptor: string): string | undefined {
  try {
    return readlinkSync(descriptor)
  } catch {
    return undefined
  }
}
