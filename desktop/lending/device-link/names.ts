import { lookUp } from '../../../platform/look-up.ts'

/** Each has a process of its own for as long as nobody answers for it. */
const AT_ONCE = 32

let underWay = 0
const waiting: (() => void)[] = []

/** The addresses that a name leads to now, in the system's own order. None where nobody knows it. */
export async function addressesOf(host: string): Promise<string[]> {
  if (underWay < AT_ONCE) underWay += 1
  else await new Promise<void>((next) => waiting.push(next))
  const found = await new Promise<string[]>((settle) =>
    lookUp(host, { all: true }, (_, found) => settle(Array.isArray(found) ? found.map(({ address }) => address) : [])),
  )
  const next = waiting.shift()
  if (next) next()
  else underWay -= 1
  return found
}
