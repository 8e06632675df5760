import assert from 'node:assert/strict'
import { test } from 'node:test'
import { keptFiles, pageFile } from './page-files.ts'

test('a browser keeps what belongs to a page, and asks for all of it anew once any has changed', () => {
  const kept = (path: string) => pageFile(path)?.headers['cache-control'] !== 'no-cache'
  const files = Array.from(`${pageFile('/index')?.body}`.matchAll(/="(\/[^"]+\.(?:css|js))"/g), ([, path = '']) => path)
  assert.ok(files.includes(`${keptFiles()}app.js`))
  assert.ok(files.every(kept))
  const before = files.map((path) => path.replace(keptFiles(), '/kept/before/'))
  assert.ok(before.every((path) => pageFile(path) && !kept(path)))
  assert.ok(!kept('/index'))
})
