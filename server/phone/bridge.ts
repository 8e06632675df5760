import { text } from 'node:stream/consumers'
import { draw } from './draw.ts'
import { openPhone } from './phone.ts'

/** Answers as the Android debug bridge does with one phone on the cable. */
const [, , folder = '', ...words] = process.argv
const phone = openPhone(folder)
const state = phone.state()
const said = words.join(' ')
const command = /^-s MADEUP1 (exec-out screencap -p|shell)$/.exec(said)?.[1]

if (said === 'devices -l') {
  const line = 'MADEUP1                device usb:1-1 product:madeup model:Made-up_phone transport_id:1'
  console.log(`List of devices attached\n${state.plugged ? `${line}\n` : ''}`)
} else if (!command || !state.plugged) {
  console.error("adb: device 'MADEUP1' not found")
  process.exitCode = 1
} else if (command.startsWith('exec-out')) process.stdout.write(draw(state))
else hear((await text(process.stdin)).trim().replace('exec input ', ''))

function hear(input: string) {
  const [kind, ...more] = input.split(' ')
  const { taps, text, heard } = state
  const typed = more.join(' ').replaceAll('%s', ' ')
  phone.change({
    heard: [...heard, input],
    ...(kind === 'tap' && { taps: [...taps, [Number(more[0]), Number(more[1])] as const] }),
    ...(kind === 'text' && { text: text + typed }),
    ...(input === 'keyevent KEYCODE_DEL' && { text: text.slice(0, -1) }),
    ...(input === 'keyevent KEYCODE_HOME' && { taps: [], text: '' }),
  })
}
