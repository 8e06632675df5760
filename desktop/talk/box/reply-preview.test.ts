import assert from 'node:assert/strict'
import { test } from 'node:test'
import { replyPreview } from './reply-preview.ts'

test('a reply reads as plain words, without its marks', () => {
  const previews = {
    '# Today\n- **Standup** at 10\n* [Lunch](https://a.test/x) with `Sam`': 'Today Standup at 10 Lunch with Sam',
    '```js\nconst a_b = 1;\n```\nsnake_case and __bold__ and _it_': 'js const a_b = 1; snake_case and bold and it',
    '<img src=x onerror="alert(1)">': '<img src=x onerror="alert(1)">',
    '2 * 3 * 4 (*so*), **a** b **c**': '2 * 3 * 4 (so), a b c',
  }
  for (const [reply, preview] of Object.entries(previews)) assert.equal(replyPreview(reply), preview)
})

test('a long one ends after a whole word, or at least after a whole character', () => {
  assert.equal(replyPreview('word '.repeat(120)), `${'word '.repeat(79)}word…`)
  assert.equal(replyPreview('日'.repeat(401)), `${'日'.repeat(399)}…`)
  const family = '👩‍👩‍👧'
  assert.equal(replyPreview(family.repeat(90)), `${family.repeat(49)}…`)
  assert.ok(replyPreview(`${'**'.repeat(200_000)} tail`).length <= 400)
})
