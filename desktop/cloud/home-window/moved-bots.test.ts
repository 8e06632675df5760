import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMovedBots } from './moved-bots.ts'

const OLD = 'https://old.example'
const NEW = 'https://new.example'

test('bots that moved away are where their move last found them', () => {
  const to = (phase: string, origin: string, account: string) => ({ v: 1, phase, cloud: { origin, account } })
  const left = { frozen: true, cloud: OLD }
  const cases = [
    [{ marker: { frozen: false } }, undefined],
    [{ marker: left, toCloud: to('check', OLD, 'ana') }, undefined],
    [
      { marker: left, toCloud: to('done', NEW, 'ana') },
      { origin: NEW, account: 'ana' },
    ],
    [{ marker: left }, { origin: OLD, account: undefined }],
    [{ marker: { ...left, place: 'Garage' } }, { server: { origin: OLD, name: 'Garage' } }],
    [
      { marker: { ...left, place: 'Garage' }, toServer: to('done', NEW, 'own:1') },
      { server: { origin: NEW, name: 'Garage' } },
    ],
  ] as const
  for (const [{ marker, ...moves }, expected] of cases) {
    const { toCloud, toServer } = { toCloud: undefined, toServer: undefined, ...moves }
    const moved = createMovedBots({
      journal: { read: () => toCloud },
      toServer: { read: () => toServer },
      marker: () => marker,
    })
    assert.deepEqual(moved(), expected)
  }
})
