import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { EditAction } from '../../../platform/pages.ts'
import { pasteMenuItem } from './paste-item.ts'

const unused = { formats: () => assert.fail('the clipboard is not looked at') }
const holding = (...formats: string[]) => ({ formats: async () => formats })
const place = (editable: boolean, paste: boolean) => ({
  editable,
  can: { paste } as { readonly [Action in EditAction]: boolean },
})

test('files and pictures can be pasted where the page says it can’t, by the page itself', async () => {
  for (const format of ['public.file-url', 'NSFilenamesPboardType', 'text/uri-list', 'image/png']) {
    const edits: string[] = []
    const page = { edit: (action: string) => void edits.push(action) }
    const item = await pasteMenuItem(place(true, false), holding('text/html', format), page)
    assert.deepEqual([item.label, item.enabled, item.role], ['Paste', true, undefined], format)
    item.click?.()
    assert.deepEqual(edits, ['paste'])
  }
})

test('anywhere else it is the standard action, and the clipboard is looked at only when it matters', async () => {
  const page = { edit: () => assert.fail('the layer pastes') }
  const failing = { formats: () => Promise.reject(new Error('no display')) }
  const cases = [
    [place(true, true), unused, true],
    [place(false, true), unused, false],
    [place(true, false), holding(), false],
    [place(true, false), holding('text/plain'), false],
    [place(true, false), failing, false],
  ] as const
  for (const [at, clipboard, enabled] of cases)
    assert.deepEqual(await pasteMenuItem(at, clipboard, page), { label: 'Paste', role: 'paste', enabled })
})
