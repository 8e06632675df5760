import assert from 'node:assert/strict'
import { test } from 'node:test'
import { botsOnCloud } from './bot-choice.ts'

test('what only some bots may use opens to no others on the Cloud', () => {
  const there = new Set(['a', 'b'])
  assert.equal(botsOnCloud('all', there), 'all')
  assert.deepEqual(botsOnCloud(['c', 'b'], there), ['b'])
  assert.deepEqual(botsOnCloud(['c'], there), [])
  assert.deepEqual(botsOnCloud(undefined, there), [])
})
