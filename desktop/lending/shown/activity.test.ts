import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type TestContext, test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { until } from '../../../platform/memory/turns.ts'
import { createNativeText, englishText } from '../../ground/words/native-text.ts'
import type { SharedOperation } from '../job.ts'
import { createActivityLog } from './activity-log.ts'
import { activityPage } from './activity-page.ts'
import { createActivityWindow } from './activity-window.ts'
import { jobActivity } from './job-activity.ts'

const place = { kind: 'remote', id: 'c', name: 'My Cloud', origin: 'https://cloud.example' } as const

function folder(t: TestContext) {
  const dir = mkdtempSync(join(tmpdir(), 'activity-'))
  t.after(() => rmSync(dir, { recursive: true }))
  return dir
}

test('the older half of the log makes way, and what is cut off or forged in it hides nothing else', (t) => {
  const path = join(folder(t), 'data', 'log.jsonl')
  let at = 0
  const open = () => createActivityLog({ path, now: () => at, keep: 10 })
  const log = open()
  for (at = 1; at <= 13; at += 1)
    log.record({
      place: { ...place, name: 'Cloud\0\n' },
      action: 'run_command',
      detail: 'a\nb',
      ok: false,
      error: 'boom',
    })
  const older = readFileSync(`${path}.1`, 'utf8').trimEnd().split('\n')
  assert.deepEqual([older.length, statSync(path).mode & 0o777], [10, 0o600])
  assert.equal(
    older[0],
    `{"at":1,"server":"Cloud ","origin":"${place.origin}","action":"run_command","detail":"a b","ok":false,"error":"boom"}`,
  )
  const forged = { at: 'now', action: 'x' }
  writeFileSync(path, `{"at":\n${JSON.stringify(forged)}\n{"at":14,"action":"read_file","detail":7}\n`, { flag: 'a' })
  const listed = open().list(1_000)
  assert.deepEqual([listed.length, listed[0]?.detail, listed.at(-1)?.at], [14, '', 1])
  assert.equal(open().list(3).length, 3)
})

test('nothing that a bot puts in the log’s place is written through, or holds up the app', (t) => {
  const dir = folder(t)
  const [link, pipe, other] = ['link', 'pipe', 'other'].map((name) => join(dir, name)) as [string, string, string]
  writeFileSync(other, 'the person’s')
  symlinkSync(other, link)
  execFileSync('mkfifo', [pipe])
  for (const path of [link, pipe]) {
    const log = createActivityLog({ path })
    log.record({ place, action: 'read_file', detail: '', ok: true })
    assert.deepEqual(log.list(), [])
  }
  assert.equal(readFileSync(other, 'utf8'), 'the person’s')
})

test('a job is told by what it was done to, never by what it carried or brought', () => {
  const folders = [{ id: 'f', name: 'Docs', path: '/home/ana/Docs', write: true }]
  const secret = { content: 'SECRET', old_text: 'SECRET', arguments: { text: 'SECRET' }, computer_id: 'c' }
  const cases: [operation: Omit<SharedOperation, 'computer_id'>, detail: string][] = [
    [{ action: 'read_file', folder_id: 'f', path: 'plan.md' }, 'Docs/plan.md'],
    [{ action: 'list_files', folder_id: 'f' }, 'Docs'],
    [{ action: 'write_file', folder_id: 'x', path: 'a' }, 'unknown folder/a'],
    [{ action: 'run_command', command: 'ls -l' }, 'ls -l'],
    [{ action: 'computer_call', tool_name: 'type_text' }, 'type_text'],
    [{ action: 'computer_tools' }, ''],
    [{ action: 'mcp_tools', server: { name: 'Mail', env: 'SECRET' } }, 'Mail'],
    [{ action: 'mcp_call', server: { name: 'Mail' }, tool_name: 'send' }, 'Mail send'],
  ]
  const result = { content: [{ type: 'text' as const, text: 'refused here' }], isError: true as const }
  for (const [operation, detail] of cases) {
    const done = jobActivity({ place, folders, operation: { ...secret, ...operation }, result })
    assert.deepEqual(done, { place, action: operation.action, detail, ok: false, error: 'refused here' })
  }
  assert.equal(jobActivity({ place, folders, result }).action, 'invalid')
})

test('the page reads in the person’s language, and shows what others wrote as text', () => {
  const entry = { at: 0, server: 'Client <A>', origin: '', action: 'run_command', detail: '', ok: true }
  const detail = `echo '<img src=x>'\u202e`
  const page = activityPage([{ ...entry, ok: false, detail }], { t: englishText.t, lang: 'en' })
  assert.ok(page.includes('Client &lt;A&gt;') && page.includes('Ran a command · refused'))
  assert.ok(page.includes('echo &#39;&lt;img src=x&gt;&#39;\ufffd'))
  assert.doesNotMatch(page, /<img|<script/)
  assert.match(activityPage([], { t: englishText.t, lang: 'en' }), /Nothing yet\. Every request from its bots/)
  const words = createNativeText({ saved: 'zh-hant' })
  const chinese = activityPage([{ ...entry, action: 'read_file', ok: false, at: Number.MAX_VALUE }], {
    t: words.t,
    lang: words.intlTag(),
  })
  assert.match(chinese, /<html lang="zh-TW".*這台電腦上的活動.*讀取檔案 · 已拒絕/s)
})

test('there is one window, which shows what was done until it was asked for, and leads nowhere', async () => {
  const { shell } = createMemoryShell()
  const entries = [{ at: 0, server: 'A', origin: '', action: 'read_file', detail: 'first', ok: true }]
  const { show, close } = createActivityWindow({
    windows: shell.windows,
    icon: shell.pictures.read(''),
    entries: () => entries,
    words: englishText,
  })
  const shown = () => decodeURIComponent(shell.windows.all()[0]?.page.url() ?? '')
  show()
  await until('the window', () => shell.windows.all()[0]?.state().visible)
  assert.ok(shown().startsWith('data:text/html') && shown().includes('first'))
  entries.unshift({ ...entries[0], detail: 'second' } as (typeof entries)[0])
  show()
  await until('what is new', () => shown().includes('second'))
  assert.equal(shell.windows.all().length, 1)
  close()
  assert.equal(shell.windows.all().length, 0)
})
