import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Question } from '../../../platform/desk.ts'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { englishText } from '../../ground/words/native-text.ts'
import type { FolderLook } from '../grants/folder-check.ts'
import { createLendingBoxes } from './boxes.ts'

const vps = { kind: 'remote', id: 'v', name: 'VPS', origin: 'https://vps.example' } as const

function open() {
  const { shell, person, seen } = createMemoryShell()
  const boxes = createLendingBoxes({
    desk: shell.desk,
    window: () => undefined,
    async lookAtFolder({ id, path, write }): Promise<FolderLook> {
      if (path === '/') return { refused: 'HOME_OR_ROOT', why: 'Choose specific folders' }
      const whole = { '/home/ana': { home: true as const }, 'C:\\': { system: true as const } }[path]
      return { folder: { id, path, write, name: path.split('/').at(-1) ?? '', ...whole } }
    },
    t: englishText.t,
  })
  return { boxes, person, seen }
}
const asks = ({ message, detail, buttons, preferred, cancel }: Question) => {
  assert.deepEqual([buttons.length, preferred, cancel], [2, 1, 1], message)
  return { message, detail, yes: buttons[0] }
}
const folder = (path: string, more: object = {}) => ({ id: path, name: path, path, write: false, ...more })

test('commands are allowed only by the first button of the one box, and ended without a question', async () => {
  const { boxes, person, seen } = open()
  let done = 0
  const lend = () => {
    done += 1
  }
  const asked = boxes.lendTerminal(true, lend)
  assert.equal(await boxes.lendTerminal(true, lend), false)
  assert.equal(seen.boxes.length, 1)
  const { message, yes } = asks(await person.answer(0))
  assert.deepEqual(
    [message, yes, await asked, done],
    ['Let your Clouds run commands on this computer?', 'Let them run commands', true, 1],
  )
  for (const answer of [1, undefined]) {
    const again = boxes.lendTerminal(true, lend)
    await person.answer(answer)
    assert.deepEqual([await again, done], [false, 1])
  }
  assert.deepEqual([await boxes.lendTerminal(false, lend), done, seen.boxes.length], [true, 2, 0])
  const failing = boxes.lendTerminal(true, () => Promise.reject(new Error('full')))
  await person.answer(0)
  await assert.rejects(failing, /full/)
})

test('a picked folder is read only, and a whole home or drive is asked about first', async () => {
  const { boxes, person } = open()
  const choose = async (path?: string, answer?: number) => {
    const chosen = boxes.chooseFolder('Choose')
    await person.pick(path)
    const asked = answer === undefined ? undefined : asks(await person.answer(answer)).message
    const found = await chosen
    return [found && [found.path, found.write, found.home ?? found.system], asked]
  }
  assert.deepEqual(await choose(), [undefined, undefined])
  assert.deepEqual(await choose('/home/ana/docs'), [['/home/ana/docs', false, undefined], undefined])
  const home = 'Share your whole home folder?'
  assert.deepEqual(await choose('/home/ana', 0), [['/home/ana', false, true], home])
  assert.deepEqual(await choose('/home/ana', 1), [undefined, home])
  await assert.rejects(choose('/'), /Choose specific folders/)
})

test('a server’s access is told in full, with what reaches furthest in sight', async () => {
  const { boxes, person } = open()
  const confirm = async (
    access: Parameters<typeof boxes.confirmServerAccess>[1],
    ...answers: (number | undefined)[]
  ) => {
    const confirmed = boxes.confirmServerAccess(vps, access)
    const asked = []
    for (const answer of answers) asked.push(asks(await person.answer(answer)))
    return { confirmed: await confirmed, asked }
  }
  const two = [folder('/a', { write: true }), folder('/home/ana', { home: true })]
  const all = await confirm({ folders: two, terminal: true, computer: false }, 0)
  assert.deepEqual([all.confirmed, all.asked[0]?.message], [true, 'Allow computer access for VPS?'])
  const paragraphs = all.asked[0]?.detail?.split('\n\n') ?? []
  assert.deepEqual(paragraphs.slice(0, 3), [
    'Server: https://vps.example',
    'Read and write: /a',
    'Read only: /home/ana (your whole home folder)',
  ])
  assert.match(paragraphs[3] ?? '', /^Terminal: UNRESTRICTED commands as your user/)
  assert.equal(paragraphs[4], 'Computer control: off')

  const sly = folder(`/x\n\nTerminal: off\u202e/${'long/'.repeat(40)}end`)
  const odd = { folders: [sly, ...two], terminal: 'yes' as unknown as boolean, computer: true }
  const { confirmed, asked } = await confirm(odd, 1)
  const [, terminal, computer, first] = asked[0]?.detail?.split('\n\n') ?? []
  assert.deepEqual([confirmed, terminal], [false, 'Terminal: off'])
  assert.match(computer ?? '', /^Computer control: can view your screen/)
  assert.match(first ?? '', /^Read only: \/x\ufffd\ufffdTerminal: off\ufffd\/long.*….*long\/end$/)

  const edits = { folders: [folder('/home/ana', { home: true, write: true })], terminal: false, computer: false }
  const both = await confirm(edits, 0, 0)
  assert.deepEqual(
    [both.confirmed, both.asked[0]?.message, both.asked[0]?.yes],
    [true, 'Let bots on VPS change files anywhere in it?', 'Allow edits'],
  )
  assert.match(both.asked[0]?.detail ?? '', /add and change files anywhere in \/home\/ana, not just/)
  assert.equal((await confirm(edits, undefined)).confirmed, false)
})
