import assert from 'node:assert/strict'
import { test } from 'node:test'
import { Refusal } from './refusal.ts'
import { sharedComputerError } from './shared-result.ts'

test('of a path of this computer only its last part reaches a server', (t) => {
  const noted = t.mock.method(console, 'error', () => {}).mock
  const roots = ['/home/me', '/home/me/Client A']
  for (const [error, heard] of [
    [new Error("EACCES: permission denied, open '/srv/a/b.md'"), "EACCES: permission denied, open 'b.md'"],
    [
      Object.assign(new Error("EXDEV, link '/srv/My Client/x' -> '/srv/y z/q'"), {
        path: '/srv/My Client/x',
        dest: '/srv/y z/q',
      }),
      "EXDEV, link 'x' -> 'q'",
    ],
    [new Error('lost /home/me/Client A/plan.md'), 'lost plan.md'],
    [new Error('lost /home/me/Client A'), 'lost Client A'],
    [new Error('lost /home/melanie/x'), 'lost x'],
    [new Error('in:/etc/passwd'), 'in:passwd'],
    [new Error('Cannot read C:\\Users\\Jane Doe\\App Data\\state.json now'), 'Cannot read state.json now'],
    [new Error('\\\\nas\\My Share\\x.txt is gone'), 'x.txt is gone'],
  ] as const)
    assert.deepEqual(sharedComputerError(error, roots), { content: [{ type: 'text', text: heard }], isError: true })
  assert.equal(noted.callCount(), 8, 'this computer’s log has all of it')

  for (const error of [new Refusal('a /b/c is a file, not a folder'), new Error('see https://example.com/a/b')])
    assert.equal(Object(sharedComputerError(error).content[0]).text, error.message)
  assert.equal(noted.callCount(), 8)
  assert.equal(Object(sharedComputerError(undefined).content[0]).text, 'Computer action failed')
})
