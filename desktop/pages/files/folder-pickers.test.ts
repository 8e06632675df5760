import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import type { Page } from '../../../platform/pages.ts'
import { englishText } from '../../ground/words/native-text.ts'
import { setLocalOrigin } from '../senders/local-origin.ts'
import { installFolderPickers } from './folder-pickers.ts'

const HERE = 'http://127.0.0.1:8799/'
const skill = { files: [], skipped: [], skippedCount: 0 }
let memory: ReturnType<typeof createMemoryShell>
let main: Page
let readSkillFolder: (path: string) => Promise<object>
let isRemoteClient: boolean

beforeEach(async () => {
  setLocalOrigin('http://127.0.0.1:8799')
  memory = createMemoryShell()
  main = await memory.openPage(HERE)
  readSkillFolder = async () => skill
  isRemoteClient = false
  const { hub, desk, windows } = memory.shell
  installFolderPickers({
    hub,
    desk,
    windows,
    mainWindow: () => windows.holding(main),
    isRemoteClient: () => isRemoteClient,
    readSkillFolder: (path) => readSkillFolder(path),
    t: englishText.t,
  })
})
const pickSkill = (from = memory.inside(main)) => from.call('desktop:pick-skill-folder')

test('a working folder is looked for from the present one', async () => {
  const picked = memory.inside(main).call('desktop:pick-folder', '/current')
  assert.deepEqual(await memory.person.pick('other'), { title: 'Choose a working folder', startIn: '/current' })
  assert.equal(await picked, '/current/other')
  const cancelled = memory.inside(main).call('desktop:pick-folder', 7)
  assert.deepEqual(await memory.person.pick(), { title: 'Choose a working folder' })
  assert.equal(await cancelled, null)
})

test('a skill goes only to the page that asked, while it is this computer’s', async () => {
  const read = pickSkill()
  await memory.person.pick('/skills/mine')
  assert.deepEqual(await read, skill)

  readSkillFolder = () => Promise.reject(new Error('/skills/mine is broken'))
  const unreadable = pickSkill()
  await memory.person.pick('/skills/mine')
  assert.deepEqual(await unreadable, { error: 'unreadable' })

  readSkillFolder = async () => {
    memory.inside(main).moveWithin('https://elsewhere.example/')
    return skill
  }
  const left = pickSkill()
  await memory.person.pick('/skills/mine')
  assert.equal(await left, null)
})

test('only the main window’s own page may ask for a skill, and not about another computer', async () => {
  const unavailable = /The desktop client window is unavailable/
  await assert.rejects(pickSkill(memory.inside(await memory.openPage(HERE))), unavailable)
  await assert.rejects(memory.inside(main).addFrame(HERE).call('desktop:pick-skill-folder'), unavailable)
  const other = memory.inside(await memory.openPage('https://server.example/'))
  await assert.rejects(pickSkill(other), /is only available while using the local server/)
  isRemoteClient = true
  assert.equal(await pickSkill(), null)
  assert.deepEqual(memory.seen.pickers, [])
})
