import { BoundSocket } from 'node:net'
import { Worker } from 'node:worker_threads'
import type { KeepPort, KeptPort } from '../../children.ts'

/** The socket stays open here, whatever becomes of the programs that listen on it. */
export const keepPort: KeepPort = (wanted) => {
  if (!wanted) return keepAnyPort()
  try {
    const socket = new BoundSocket({ host: '127.0.0.1', port: wanted })
    return { number: socket.address().port, descriptor: socket.fd(), release: () => socket.close() }
  } catch {
    return undefined
  }
}

/** Milliseconds that a thread may take to begin. */
const patience = 5000

/**
 * Until somebody listens on a port, another user's program can share it, and be the first to listen. Here that comes at one
 * stroke. Whoever listens is also given the callers, unless it stands still: so a thread does it that never goes on.
 */
function keepAnyPort(): KeptPort | undefined {
  const told = new Int32Array(new SharedArrayBuffer(12))
  const thread = new Worker(
    `const told = require('node:worker_threads').workerData
    const server = require('node:net').createServer().listen(0, '127.0.0.1', () => {
      told.set([server.address().port, server._handle.fd], 1)
      Atomics.store(told, 0, 1)
      Atomics.notify(told, 0)
      Atomics.wait(told, 0, 1)
    })`,
    { eval: true, workerData: told },
  )
  thread.on('error', () => {}).unref()
  Atomics.wait(told, 0, 0, patience)
  const [isHeld, number = 0, descriptor = 0] = told
  const release = () => void thread.terminate()
  if (isHeld) return { number, descriptor, release }
  release()
}
