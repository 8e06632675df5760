import assert from 'node:assert/strict'
import { beforeEach, test } from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import { isLocalSender, localOnly, localOnlySync, setLocalOrigin, thisComputerGuard } from './local-origin.ts'

const sender = (url: string, { main = true, pageUrl = url } = {}) =>
  ({ page: { url: () => pageUrl }, frame: { main, url: () => url } }) as Sender
const never = () => assert.fail('not to be called')
const local = sender('http://127.0.0.1:8799/chat?x=1')

beforeEach(() => setLocalOrigin(undefined))

test('only frames at this computer’s origin are local, and none before it is known', () => {
  assert.ok(!isLocalSender(local))
  setLocalOrigin('http://127.0.0.1:8799')
  const page = 'http://127.0.0.1:8799/'
  const cases: [Partial<Sender> | undefined, boolean][] = [
    [local, true],
    [sender('', { pageUrl: page }), true],
    [sender('', { pageUrl: page, main: false }), false],
    [{ page: local.page }, true],
    [sender('http://127.0.0.1:8800/'), false],
    [sender('https://x.example/'), false],
    [sender('about:blank'), false],
    [{}, false],
    [undefined, false],
  ]
  for (const [from, expected] of cases) assert.equal(isLocalSender(from), expected, from?.frame?.url())
})

test('a refused page gets the channel’s words and never reaches the handler', () => {
  setLocalOrigin('http://127.0.0.1:8799')
  const other = sender('https://cloud.example/')
  const answer = (_: Sender, value: unknown) => value
  assert.equal(localOnly('screen:frame', answer)(local, 7), 7)
  assert.throws(() => localOnly('screen:frame', never)(other), {
    message: 'screen:frame is only available while using the local server',
  })
  assert.deepEqual([localOnlySync('x', answer)(local, 7), localOnlySync('x', never)(other)], [7, false])
})

test('only a check that answers exactly true lets a Cloud act on this computer', () => {
  setLocalOrigin('http://127.0.0.1:8799')
  const cloud = sender('https://cloud.example/')
  assert.equal(thisComputerGuard(never)('x', () => 'done')(local), 'done')
  assert.equal(thisComputerGuard(() => true)('x', () => 'done')(cloud), 'done')
  for (const check of [() => false, () => 'cloud', () => 1, () => ({}), () => undefined, async () => true, never])
    assert.throws(() => thisComputerGuard(check)('clipboard:write-text', never)(cloud), {
      message: 'clipboard:write-text is only available while using the local server or your own Cloud',
    })
})
