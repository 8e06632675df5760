import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { identityAt, identityOf, ifThere, plainName } from './identity.ts'
import { namesOn, type Way } from './walk.ts'

const isSetting = (name: string) => name.startsWith('.') || ['library', 'appdata'].includes(plainName(name))

/**
 * Whether the way from the lent folder on leads through the person's home folder to what programs keep there. Whoever lends
 * one of those by itself means it.
 */
export function passesHomeSettings(way: Way, home: string): boolean {
  const id = ifThere(() => identityOf(statSync(home, { bigint: true })))
  const names = namesOn(way)
  return way.levels.some((level, at) => {
    const name = names[at + 1]
    if (at < way.lentAt || level.id !== id || name === undefined) return false
    if (isSetting(name)) return true
    // A setting can have an ordinary name besides its own.
    const inside = way.levels[at + 1]
    return (
      !!inside && readdirSync(home).some((other) => isSetting(other) && identityAt(join(home, other)) === inside.id)
    )
  })
}
