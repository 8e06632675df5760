import { isRecord } from '../../desktop/ground/forms.ts'
import { contentOf } from '../../server/workspace/content.ts'

const MADE_UP_ID = /[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}/g
/**
 * What a place gives by itself: when something came there, how far a conversation came the last time, and a bot's chat
 * the name that the bot came with.
 */
const OWN = [
  /"(createdAt|updatedAt|changedAt)":\d+,?/g,
  /"arrivedLeaf":"[^"]*",?/g,
  /(?<="task":{[^{}]*)"title":"[^"]*",?/g,
]

/**
 * What two places hold after something moved from one to the other, so that two moves can be compared: without what the
 * second place gave by itself. What is there twice is listed twice.
 */
export function bothEnds(from: string, to: string) {
  const here = contentOf(from)
  const known = new Set(JSON.stringify(here).match(MADE_UP_ID))
  const plain = (value: unknown) =>
    OWN.reduce(
      (text, own) => text.replace(own, ''),
      JSON.stringify(value, (_, one) => (isRecord(one) ? inOrder(one) : one)),
    ).replace(MADE_UP_ID, (id) => (known.has(id) ? id : '•'))
  const listed = (things: object) =>
    Object.entries(things)
      .map(([key, value]) => `${plain(key)} ${plain(value)}`)
      .sort()

  return [here, contentOf(to)].map(({ records, lines, files }) => ({
    // A picture that was on its way may lie there unused.
    files: [...new Set(listed(files))],
    lines: listed(lines),
    records: listed(records),
  }))
}

const inOrder = (fields: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(fields).sort(([a], [b]) => (a < b ? -1 : 1)))
