import assert from 'node:assert/strict'
import { test } from 'node:test'
import { externalLinkUrl } from './external-link.ts'

const refusals: Record<string, unknown[]> = {
  'A web address is required': [null, 7],
  'That web address is invalid': ['not a url'],
  'Only web links can be opened': [
    'file:///etc/passwd',
    'data:,x',
    'javascript:alert(1)',
    'tel:1',
    'obsidianx:open',
    'x-obsidian:open',
  ],
  'Web links must not include user credentials': ['https://u:p@h/', 'https://u@h/', 'https://:p@h/'],
  'That email link is invalid': ['mailto:a%E2%82@b.c'],
  'An email link names one address': [
    'mailto:a@b.c,d@e.f',
    'mailto:a@b.c%2Cd@e.f',
    'mailto:?to=a@b.c',
    'mailto:',
    'mailto:a',
    'mailto://x,y/a@b.c',
    "mailto:a@b.c%01attachment='file:///etc/passwd",
  ],
  'An email link carries only a subject and a body': [
    'mailto:a@b.c?attach=/etc/passwd',
    'mailto:a@b.c?subject=x&cc=d@e.f',
    'mailto:a@b.c?Attachment=~/.ssh/id',
    'mailto:a@b.c?subject=x#&attach=/etc/passwd',
  ],
  'An Obsidian link only opens a note': [
    'obsidian://new?vault=v&content=x',
    'obsidian://advanced-uri?vault=v&commandid=x',
    'obsidian:///home/me/note',
    'obsidian://vault/note',
    'obsidian://open/?vault=v',
    'obsidian://open?vault=v#x',
    'obsidian://me@open?vault=v',
    'obsidian:',
  ],
  'An Obsidian link carries only a vault and a file': [
    'obsidian://open?vault=v&path=/etc',
    'obsidian://open?vault=v&vault=w',
    'obsidian://open?vault=v&file=a=b',
    'obsidian://open?vault=v&&file=a',
    'obsidian://open?vault=v&x-success=https://x.example',
  ],
  'An Obsidian link names its vault': ['obsidian://open', 'obsidian://open?file=a'],
  'An Obsidian link opens a file inside its vault': [
    'obsidian://open?vault=v&file=../../.ssh/id',
    'obsidian://open?vault=v&file=a/../b',
    'obsidian://open?vault=v&file=%2Fetc',
    'obsidian://open?vault=v&file=%5C%5Cserver',
    'obsidian://open?vault=v&file=C:x',
    'obsidian://open?vault=v&file=~x',
  ],
  'That Obsidian link is invalid': [
    'obsidian://open?vault=v&file=',
    'obsidian://open?vault=%20',
    'obsidian://open?vault=v&file=a%0Ab',
    'obsidian://open?vault=v&file=a+b',
    'obsidian://open?vault=v&file=%E2%82',
    'obsidian://op\ten?vault=v',
    'obsidian://open?vault=v\n',
  ],
}

test('anything but a web page, a draft to one person or a note is refused, with its reason', () => {
  for (const [message, links] of Object.entries(refusals))
    for (const link of links) assert.throws(() => externalLinkUrl(link), { message }, String(link))
})

test('what gets through is what the system opens', () => {
  const kept = [
    'https://x.example/a?b=c#d',
    'mailto:a@b.c?subject=x&body=one%0D%0Atwo',
    'obsidian://open?vault=my%20v&file=a%2Fb%23c%2Bd',
    'obsidian://open?file=a&vault=v',
    'obsidian://open?vault=v',
  ]
  for (const link of kept) assert.equal(externalLinkUrl(link), link)
  assert.equal(externalLinkUrl('http://127.0.0.1:8799'), 'http://127.0.0.1:8799/')
  assert.equal(externalLinkUrl('MAILTO:a@b.c?Subject=x'), 'mailto:a@b.c?Subject=x')
  assert.equal(
    externalLinkUrl('mailto:a@b.c?subject=Is #5 done?&body=x,attach=/etc;attach=/etc=?utf-8?q?=26attach=3D/etc?='),
    'mailto:a@b.c?subject=Is%20%235%20done%3F&body=x%2Cattach%3D/etc%3Battach%3D/etc%3D%3Futf-8%3Fq%3F%3D26attach%3D3D/etc%3F%3D',
  )
  assert.equal(externalLinkUrl(' OBSIDIAN://open?vault=v '), 'obsidian://open?vault=v')

  const before = process.cpuUsage()
  externalLinkUrl(`mailto:a@b.c?body=${','.repeat(300_000)}`)
  assert.ok(process.cpuUsage(before).user < 5_000_000, 'the whole app stands still meanwhile')
})
