import assert from 'node:assert/strict'
import { test } from 'node:test'
import { hear, latest, leave } from './pages/chat/heard-there.js'

test('a bot of another place is listed as this page hears it, until its place has told more', () => {
  const told = { name: 'Ada', preview: 'Hello' }
  const row = (place = told) => latest('office:ada', place)
  assert.equal(row(), told)
  hear('office:ada', { working: true, preview: 'Look it up' })
  assert.deepEqual(row(), { name: 'Ada', working: true, preview: 'Look it up' })
  hear('office:ada', { working: false, preview: 'Found it' })
  assert.deepEqual(row(), { name: 'Ada', working: false, preview: 'Found it' })
  leave('office:ada')
  assert.equal(row().preview, 'Found it')
  const later = { name: 'Ada', preview: 'And more' }
  assert.equal(row(later), later)

  hear('office:ada', { working: true, preview: 'Once more' })
  assert.equal(row(later).preview, 'Once more')
  leave('office:ada')
  assert.equal(row(later), later, 'nobody would hear when it is done')
})
