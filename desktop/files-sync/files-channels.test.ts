import assert from 'node:assert/strict'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { createAccountFolders } from './account-folders.ts'
import type { CloudFiles } from './cloud-files.ts'
import { createFilesChannels } from './files-channels.ts'
import type { LentFolder } from './lent-copies/lending.ts'

const MINUTE = 60_000

function pages({ lent }: { lent?: LentFolder } = {}) {
  const done: unknown[] = []
  const told =
    (what: string) =>
    async (...values: unknown[]) => {
      done.push([what, ...values])
      return { what }
    }
  const files = {
    state: () => ({ what: 'state' }),
    async check(pcPath: string) {
      const refusal = pcPath === '/home/ana' ? 'too-broad' : null
      return { name: 'Project', pcPath, files: 1, bytes: 1, partial: false, refusal }
    },
    share: told('share'),
    adopt: told('adopt'),
    lentOf: () => lent?.id,
    stopSharing: told('stop'),
    answerDeletes: told('deletes'),
    relocate: told('relocate'),
    localFolder: (target: unknown) => (target === 'outputs' ? '/home/ana/Documents/Zelk' : undefined),
  }
  const picks: (string | undefined)[] = []
  const time = { now: 0 }
  const channels = createFilesChannels({
    desk: {
      pickFolder: async () => picks.shift(),
      async openPath(path) {
        done.push(['open', path])
        return ''
      },
    },
    files: async () => files as unknown as CloudFiles,
    lending: { lend: async () => lent, unlend: told('unlend') },
    moreSpace: told('more space'),
    title: () => 'Choose a folder',
    now: () => time.now,
  })
  return { ...channels, picks, done, time }
}

test('a page shares only what the person picked, once and soon', async () => {
  const { answers, picks, done, time, forgetPicked } = pages()
  picks.push('/home/ana/Project', '/home/ana', undefined)
  const picked = await answers['files:pick']()
  const refused = await answers['files:pick']()
  assert.deepEqual([picked?.refusal, refused?.refusal, await answers['files:pick']()], [null, 'too-broad', null])
  await answers['files:share'](picked?.token)
  assert.deepEqual(done, [['share', '/home/ana/Project']])
  const again = { message: 'Choose the folder again.' }
  for (const token of [picked?.token, refused?.token, '/home/ana/.ssh', undefined])
    await assert.rejects(answers['files:share'](token), again)

  const [old] = await answers['files:check'](['/srv/a'])
  time.now += 31 * MINUTE
  const [fresh] = await answers['files:check'](['/srv/b'])
  await assert.rejects(answers['files:share'](old?.token), again)
  forgetPicked()
  await assert.rejects(answers['files:share'](fresh?.token), again, 'another account is signed in')
  for (const paths of ['/srv/a', Array(21).fill('/srv/a'), ['x'.repeat(4_097)], [7]])
    await assert.rejects(answers['files:check'](paths), { message: 'Invalid folders.' })
})

test('a folder that bots use here stops being lent with its copy, and pages name folders by their ids alone', async () => {
  const { answers, picks, done } = pages({ lent: { id: 'lent', path: '/srv/a', name: 'a', write: false } })
  const [found] = await answers['files:check'](['/srv/a'])
  await answers['files:share'](found?.token)
  await answers['files:stop']('one')
  await answers['files:deletes']('one', 'yes')
  picks.push(undefined, '/srv/b')
  assert.deepEqual(await answers['files:locate']('one'), { what: 'state' })
  await answers['files:locate']('one')
  await answers['files:open']({ outputs: true })
  await answers['files:open']({ folderId: 'nowhere' })
  assert.deepEqual(done, [
    ['adopt', { id: 'lent', path: '/srv/a', name: 'a', write: false }],
    ['unlend', 'lent'],
    ['stop', 'one'],
    ['deletes', 'one', false],
    ['relocate', 'one', '/srv/b'],
    ['open', '/home/ana/Documents/Zelk'],
  ])
  for (const id of ['../one', '', undefined, 'x'.repeat(201)]) {
    await assert.rejects(answers['files:stop'](id), { message: 'Invalid folder.' })
    await assert.rejects(answers['files:open']({ folderId: id }), { message: 'Invalid folder.' })
  }
})

test('no account ever gets another one’s folders, also where it can’t be read whose they are', (t) => {
  const root = mkdtempSync(join(tmpdir(), 'accounts-'))
  t.after(() => rmSync(root, { recursive: true }))
  const folders = createAccountFolders(root)
  assert.deepEqual([folders.rootOwner(), folders.of('ana'), folders.of('ana')], [null, root, root])
  const bens = folders.of('ben')
  assert.ok(bens.startsWith(join(root, 'accounts')) && !bens.includes('ben'))
  assert.notEqual(folders.of('cleo'), bens)
  assert.deepEqual(JSON.parse(readFileSync(join(root, 'account.json'), 'utf8')), { accountId: 'ana' })

  writeFileSync(join(root, 'account.json'), '{"accou')
  assert.notEqual(folders.of('ben'), root)
  assert.notEqual(folders.of('ana'), root)
})
