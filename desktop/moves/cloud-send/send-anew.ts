import type { SendRecord } from './send-record.ts'

const WENT = ['off', 'sent', 'chats', 'created', 'creating', 'files', 'verified', 'stamped'] as const

/** What was removed there never goes again, so the send forgets that any of it went. */
export function sendAnew(record: SendRecord) {
  record.atOnce(() => {
    for (const name of WENT) for (const key of [...record.all(name).keys()]) record.put(name, key, undefined)
  })
}
