import crypto, { hash } from 'node:crypto'
import { syncBuiltinESMExports } from 'node:module'
import { createChance } from './chance.ts'

let source = ''
let drawn = 0
let chance = createChance(0)

/** From here on this process draws what these seeds give. */
export function drawFrom(life: number, step = 0) {
  source = `${life} ${step}`
  drawn = 0
  chance = createChance(step || life)
}

/** All chance in this process comes from a seed, so that it can be had again. */
export function makeUpChance() {
  // Ids must never meet, however many there are.
  const fill = <Some extends NodeJS.ArrayBufferView>(some: Some): Some => {
    const bytes = new Uint8Array(some.buffer, some.byteOffset, some.byteLength)
    for (let at = 0; at < bytes.length; at += 32) {
      drawn += 1
      bytes.set(hash('sha256', `${source} ${drawn}`, 'buffer').subarray(0, bytes.length - at), at)
    }
    return some
  }
  const randomBytes = (size: number) => fill(Buffer.alloc(size))
  const randomUUID = () => {
    const hex = randomBytes(16).toString('hex')
    return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-a${hex.slice(17, 20)}-${hex.slice(20)}`
  }
  const randomInt = (from: number, end?: number) =>
    end === undefined ? chance.upTo(from) : chance.between(from, end - 1)
  Math.random = () => chance.draw()
  Object.assign(crypto, { randomUUID, randomBytes, randomInt })
  Object.assign(globalThis.crypto, { randomUUID, getRandomValues: fill })
  syncBuiltinESMExports()
}
