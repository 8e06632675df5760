import { itemKey } from '../kinds.ts'
import type { Pass } from '../pass.ts'

/** Which bots may use a secret, kept to those that the Cloud has: it never opens to more there than here. */
export async function choiceThere(pass: Pass, given: unknown) {
  const bots = botsOnCloud(given, pass.botsThere)
  const missing = Array.isArray(given) ? given.filter((bot) => !pass.botsThere.has(bot)) : []
  const here = await pass.bots()
  const mayCome = (bot: string) => {
    const off = pass.record.get('off', itemKey.bot(bot))
    return here.has(bot) && off !== 'removed' && (pass.move || off !== 'you')
  }
  return {
    bots,
    isNarrowed: missing.length > 0,
    /** One of them is still to come, and then the secret goes again. */
    wait: missing.some(mayCome),
  }
}

/** Whether it only waited for a bot, and the Cloud has changed it itself in the meantime. */
export function isTheirsByNow({ here, there, record }: Pass, key: string): boolean {
  const sent = [...(record.get('sent', key) ?? [])]
  return (
    sent.every(([part, [mine]]) => here.get(key)?.parts.get(part) === mine) &&
    sent.some(([part, [, theirs]]) => there.get(key)?.parts.get(part) !== theirs)
  )
}

/** Keeps what only some bots may use to those of them that the Cloud has, so that it opens to no others there. */
export function botsOnCloud(bots: unknown, botsThere: ReadonlySet<string>): 'all' | readonly string[] {
  if (bots === 'all') return bots
  return Array.isArray(bots) ? bots.filter((bot) => botsThere.has(bot)) : []
}
