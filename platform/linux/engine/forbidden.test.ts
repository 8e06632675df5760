import assert from 'node:assert/strict'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'
import { forbidden, limitsExtensions, onceLimited } from './forbidden.ts'

test('what an administrator set that no page shows with is named, and nothing else is in the way', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'managed-'))
  t.after(() => rmSync(folder, { recursive: true }))
  const named = (rules: object) => {
    writeFileSync(join(folder, 'company.json'), JSON.stringify(rules))
    return /company\.json, (\w+) is set/.exec(forbidden(folder) ?? '')?.[1]
  }
  const harmless = {
    DeveloperToolsAvailability: 1,
    ProxySettings: {},
    RemoteDebuggingAllowed: true,
    SyncDisabled: true,
  }
  assert.equal(forbidden(join(folder, 'none')), undefined)
  assert.equal(named(harmless), undefined)
  for (const [name, value] of [
    ['DeveloperToolsAvailability', 2],
    ['ProxyMode', 'direct'],
    ['ProxySettings', { ProxyMode: 'system' }],
    ['RemoteDebuggingAllowed', false],
  ] as const)
    assert.equal(named({ ...harmless, [name]: value }), name)

  const asWritten = `\ufeff{
    // No tools, see https://it.example/rules
    "HomepageLocation": "https://it.example/*, }", /* "ProxyMode": "direct",
    */ "DeveloperToolsAvailability": 2, // for now
  }`
  writeFileSync(join(folder, 'company.json'), asWritten)
  assert.match(forbidden(folder) ?? '', /DeveloperToolsAvailability/)

  const [one, other] = ['a', 'b'].map((letter) => letter.repeat(32)) as [string, string]
  for (const [rules, limits] of [
    [harmless, false],
    [{ ExtensionInstallForcelist: [one], ExtensionInstallBlocklist: [other] }, false],
    [
      {
        ExtensionSettings: {
          [one]: { installation_mode: 'force_installed' },
          [other]: { installation_mode: 'blocked' },
        },
      },
      false,
    ],
    [{ ExtensionSettings: { [one]: {}, '*': { runtime_blocked_hosts: ['*://*'] } } }, true],
    [{ ExtensionInstallBlocklist: ['*'], ExtensionInstallAllowlist: [one] }, true],
    [{ ExtensionAllowedTypes: ['theme'] }, true],
  ] as const) {
    named(rules)
    assert.equal(limitsExtensions(folder), limits)
  }

  named(harmless)
  assert.equal(limitsExtensions(folder, '/opt/google-chrome'), true, 'it takes no extension of ours')
  const limited = new Promise<void>((done) => onceLimited(done, folder))
  named({ ExtensionInstallBlocklist: ['*'] })
  await limited
})
