import assert from 'node:assert/strict'
import { test } from 'node:test'
import { offeredHost, parseSshG, sshConfigHosts, sshConfigIncludes } from './ssh-config.ts'
import { sshProblem } from './ssh-problem.ts'

test('of a person’s configuration only names of machines and included files are read', () => {
  const text = [
    '# Host commented',
    'Host mini mini.local',
    'Host *',
    'Hostname elsewhere',
    'host=vps # the small one',
    'Host !bad *.corp gh?',
    'Match host foo',
    'Host mini "quoted"',
    'Host -oProxyCommand=evil',
    'Include config.d/*',
    '  include ~/.ssh/extra /etc/ssh/more # x',
  ].join('\r\n')
  assert.deepEqual(sshConfigHosts(text), ['mini', 'mini.local', 'vps', 'quoted'])
  assert.deepEqual(sshConfigIncludes(text, '/h/.ssh'), ['/h/.ssh/config.d/*', '~/.ssh/extra', '/etc/ssh/more'])
})

test('a name is offered by where ssh says that it leads', () => {
  const told = 'user zelk\nhostname 10.0.0.5\nport 2222\nidentityfile ~/.ssh/id\n'
  assert.deepEqual(parseSshG(told), { hostname: '10.0.0.5', user: 'zelk', port: 2222 })
  assert.deepEqual(parseSshG('port none\n'), { hostname: null, user: null, port: 22 })
  for (const [hostname, offered] of [
    ['10.0.0.5', true],
    [null, true],
    ['GitHub.com', false],
    ['ssh.github.com', false],
    ['notgithub.com', true],
  ] as const)
    assert.equal(offeredHost({ hostname }), offered, String(hostname))
})

test('what ssh says becomes one word', () => {
  for (const [said, word] of [
    ['zelk@mini: Permission denied (publickey).', 'auth'],
    ['Could not resolve hostname nope: nodename nor servname provided', 'resolve'],
    ['connect to host mini port 22: Connection refused', 'refused'],
    ['connect to host mini port 22: Operation timed out', 'unreachable'],
    ['@ WARNING: REMOTE HOST IDENTIFICATION HAS CHANGED! @\nHost key verification failed.', 'hostKey'],
    ['kex_exchange_identification: read: Connection reset by peer', 'unreachable'],
    ['something new', 'other'],
  ])
    assert.equal(sshProblem(said as string), word, said)
})
