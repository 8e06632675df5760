import assert from 'node:assert/strict'
import { test } from 'node:test'
import { daemon } from '../bus/bus.ts'
import { startOwnBus } from '../bus/own-bus.ts'
import { startSite } from '../pages/features/sample-site.ts'

test('no page has the engine tell other programs what it plays, send off what is said, or open a sheet of its own', async (t) => {
  const own = await startOwnBus(t)
  process.env.DBUS_SESSION_BUS_ADDRESS = own.address
  const { site, open, stop } = await startSite({ '/chat': '<title>My chat</title>' })
  t.after(stop)
  const page = open()
  await page.load(`${site}/chat`)
  const offered = ['PaymentRequest', 'IdentityCredential', 'webkitSpeechRecognition', 'SpeechRecognition']
  assert.deepEqual(await page.run(`${JSON.stringify(offered)}.filter((name) => name in window)`), [])

  const { send } = await page.session()
  await send('Runtime.evaluate', {
    expression: `new Audio('${tenSeconds()}').play().then(() => new Promise((heard) => setTimeout(heard, 500)))`,
    awaitPromise: true,
    userGesture: true,
  })
  const [names] = (await own.connect().call(daemon, 'ListNames')) as [string[]]
  assert.deepEqual(
    names.filter((name) => name.includes('MediaPlayer')),
    [],
  )
})

/** The engine takes shorter sounds for mere signals. */
function tenSeconds() {
  const rate = 8000
  const sound = Buffer.alloc(44 + 10 * rate, 128)
  sound.write('RIFF')
  sound.writeUInt32LE(sound.length - 8, 4)
  sound.write('WAVEfmt ', 8)
  for (const [index, value] of [16, 0x1_0001, rate, rate, 0x8_0001].entries())
    sound.writeUInt32LE(value, 16 + 4 * index)
  sound.write('data', 36)
  sound.writeUInt32LE(sound.length - 44, 40)
  return `data:audio/wav;base64,${sound.toString('base64')}`
}
