import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { openTalker } from '../server/talk/talker.ts'

const WORD_MS = 250

/** An address that presses the key of talk, says a sentence word by word, and lets go. Answers it, and what the app needs. */
export async function talkLink(folder: string, end: (run: () => unknown) => void) {
  const talker = openTalker(folder)
  const server = createServer(async ({ url }, response) => {
    const { pathname, searchParams } = new URL(url ?? '', 'http://talk')
    // Browsers ask for an icon as well.
    if (pathname !== '/') return void response.writeHead(404).end()
    const words = (searchParams.get('say') ?? '').split(' ')
    talker.press()
    for (const at of words.keys()) {
      await sleep(WORD_MS)
      talker.say(words.slice(0, at + 1).join(' '))
    }
    await sleep(WORD_MS)
    talker.letGo()
    response.end('Said.')
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  end(() => server.close())
  const { port } = server.address() as AddressInfo
  return { env: talker.env, address: `http://127.0.0.1:${port}/?say=what+is+next` }
}
