import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import { type CredentialDocument, createSecureCredentialState } from './secure-credential-state.ts'

let file: CredentialDocument
const persist = async (document: CredentialDocument, confirm: () => Promise<void>) => {
  await confirm()
  file = document
}
const state = (initial: CredentialDocument = { a: 1 }) => createSecureCredentialState(initial, persist)

beforeEach(() => {
  file = { a: 1 }
})

test('changes that start together all count, and a failed one stands in nobody’s way', async () => {
  const { read, update } = state()
  const results = await Promise.allSettled([
    update((document) => ({ ...document, b: 2 })),
    update(() => {
      throw new Error('changed meanwhile')
    }),
    update(() => [] as unknown as CredentialDocument),
    update(async (document) => Object.assign(document, { c: 3 })),
  ])
  assert.deepEqual(
    results.map((result) => (result.status === 'fulfilled' ? result.value : result.reason.message)),
    [{ a: 1, b: 2 }, 'changed meanwhile', 'Secure credentials must be a plain record', { a: 1, b: 2, c: 3 }],
  )
  assert.deepEqual([read(), file], [{ a: 1, b: 2, c: 3 }, read()])
})

test('a change counts only once its last step has succeeded, in the file too', async () => {
  const { read, update } = state()
  const refused = update(
    () => ({ a: 2 }),
    async (next) => {
      assert.deepEqual([next, file, read()], [{ a: 2 }, { a: 1 }, { a: 1 }])
      throw new Error('refused')
    },
  )
  const following = update((document) => {
    assert.deepEqual([document, file], [{ a: 1 }, { a: 1 }])
    return { ...document, b: 2 }
  })
  await assert.rejects(refused, { message: 'refused' })
  await following
  assert.equal(
    await update(
      (document) => document,
      async () => 'done',
    ),
    'done',
  )
  assert.deepEqual(
    [read(), file],
    [
      { a: 1, b: 2 },
      { a: 1, b: 2 },
    ],
  )
})

test('a quit can wait for what is being written', async () => {
  const { update, settled } = state()
  void update(() => ({ a: 2 }))
  await settled()
  assert.deepEqual(file, { a: 2 })
})

test('an accepted change counts at once, and is taken back when it doesn’t get into the file', async () => {
  const { read, update } = createSecureCredentialState({ a: 1 }, async (_document, confirm) => {
    await confirm()
    assert.deepEqual(read(), { a: 2 })
    throw new Error('disk full')
  })
  await assert.rejects(
    update(() => ({ a: 2 })),
    { message: 'disk full' },
  )
  assert.deepEqual(read(), { a: 1 })
})

test('nobody shares the committed document', async () => {
  const given = { list: [1] }
  const { read, update } = state({ given })
  const kept: CredentialDocument[] = [read()]
  await update(
    (document) => {
      kept.push(document)
      return Object.defineProperty(document, '__proto__', { value: { admin: true }, enumerable: true })
    },
    async (document) => void kept.push(document),
  )
  for (const document of [{ given }, ...kept]) (document.given as typeof given).list.push(2)
  assert.deepEqual(read(), { given: { list: [1] } })
  assert.equal(Object.hasOwn(file, '__proto__'), false)
})
