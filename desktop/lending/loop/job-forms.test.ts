import assert from 'node:assert/strict'
import { test } from 'node:test'
import { readSharedOperation } from './job-forms.ts'

test('a job for an MCP server holds all of its definition, and no key that a message of the system would quote', () => {
  const program = { name: 'notes', command: 'npx', args: ['notes'], env: { TOKEN: 'KEY' } }
  const address = { name: 'web', url: 'http://127.0.0.1:1', type: 'http', headers: { 'x-key': 'KEY' } }
  const caller = { botId: 'b', threadId: 't' }
  const isJob = (more: object) => readSharedOperation({ computer_id: 'grant', ...more }, 'grant') !== undefined
  for (const server of [program, address]) {
    assert.ok(isJob({ action: 'mcp_tools', server }))
    assert.ok(isJob({ action: 'mcp_call', server, tool_name: 'search', caller }))
  }
  for (const wrong of [
    { action: 'mcp_tools' },
    { action: 'read_file', server: program },
    { action: 'mcp_tools', server: program, caller },
    { action: 'mcp_call', server: program, caller: { ...caller, more: 1 } },
    ...[
      { ...program, cwd: '/' },
      { ...program, name: 'Notes' },
      { ...program, args: 'notes' },
      { ...program, env: { 'A B': '' } },
      { ...program, env: { TOKEN: 'KEY\0' } },
      { ...address, type: 'ws' },
      { ...address, headers: { 'x-key': 'KEY\n' } },
    ].map((server) => ({ action: 'mcp_tools', server })),
  ])
    assert.equal(isJob(wrong), false, JSON.stringify(wrong))
})
