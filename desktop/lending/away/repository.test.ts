import assert from 'node:assert/strict'
import { linkSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { test } from 'node:test'
import { githubRepo, originUrl, repositoryIn } from './repository.ts'

const [COMMIT, OTHER, KEY] = ['a'.repeat(40), 'b'.repeat(64), 'c'.repeat(64)]

test('a repository is known by the address that it came from, without a name or a token in it', () => {
  const known = {
    'https://github.com/ana/site.js.git': 'ana/site.js',
    'HTTPS://ana:token@GitHub.com/ana/site/': 'ana/site',
    'ssh://git@github.com:22/ana/site': 'ana/site',
    ' git@github.com:ana/site.git ': 'ana/site',
  }
  const unknown = [
    ...[
      'https://github.com.evil.com/ana/site',
      'https://example.com/ana/site',
      'file:///ana/site',
      'ext::sh -c ana/site',
    ],
    ...[
      'https://github.com/ana',
      'https://github.com/../site',
      'https://github.com/ana/..',
      'https://github.com/a/b/c',
    ],
  ]
  for (const [url, repo] of Object.entries(known)) assert.equal(githubRepo(url), repo)
  assert.deepEqual(
    unknown.map(githubRepo),
    unknown.map(() => undefined),
  )
  const config = '[remote "fork"]\r\n\turl = fork\r\n[Remote  "origin"]\r\n\tfetch = x\r\n\tURL = "origin"\r\n'
  assert.deepEqual([originUrl(config), originUrl('[core]\n\turl = x')], ['origin', undefined])
})

test('branch and commit are read from git’s own files, and from nothing that a link leads to', async (t) => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'repository-')))
  t.after(() => rmSync(home, { recursive: true, force: true }))
  const folder = join(home, 'site')
  function put(name: string, text: string) {
    mkdirSync(dirname(join(folder, '.git', name)), { recursive: true })
    writeFileSync(join(folder, '.git', name), text)
  }
  const branch = (name: string) => join(folder, '.git/refs/heads', name)
  const head = async () => (await repositoryIn(folder))?.head
  assert.equal(await repositoryIn(folder), undefined)
  put('config', '[remote "origin"]\n\turl = git@github.com:ana/site.git\n')
  put('HEAD', 'ref: refs/heads/new/look\n')
  put('refs/heads/new/look', `${COMMIT}\n`)
  put('packed-refs', `# pack-refs\n${OTHER} refs/heads/new/look\n`)
  assert.deepEqual(await repositoryIn(folder), { repo: 'ana/site', branch: 'new/look', head: COMMIT })
  rmSync(branch('new/look'))
  assert.equal(await head(), OTHER)

  put('packed-refs', '')
  writeFileSync(join(home, 'key'), KEY)
  symlinkSync(join(home, 'key'), branch('new/look'))
  assert.equal(await head(), null)
  rmSync(branch('new/look'))
  linkSync(join(home, 'key'), branch('new/look'))
  assert.equal(await head(), null)
  put('HEAD', `${OTHER}\n`)
  assert.deepEqual(await repositoryIn(folder), { repo: 'ana/site', branch: null, head: OTHER })
  put('HEAD', 'ref: refs/heads/../../../../key')
  assert.deepEqual(await repositoryIn(folder), { repo: 'ana/site', branch: null, head: null })

  // Where another working copy has its own.
  const tree = join(home, 'tree')
  mkdirSync(tree)
  symlinkSync(join(folder, '.git'), join(tree, '.git'))
  assert.equal(await repositoryIn(tree), undefined)
})
