import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chownSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test } from 'node:test'

test('started as root by somebody, the app is theirs', { skip: process.getuid?.() !== 0 }, (t) => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  t.after(() => rmSync(home, { recursive: true }))
  const module = new URL('./person.js', import.meta.url).href
  const started = (env: object) => {
    const script = `import { becomePerson } from '${module}'
      const env = ${JSON.stringify({ HOME: home, ...env })}
      becomePerson(env, 'App')
      console.log(process.getuid(), process.getgid(), process.getgroups().includes(process.getgid()), env.HOME)`
    return execFileSync(process.execPath, ['--input-type=module', '-e', script], { encoding: 'utf8' }).trim()
  }
  const [, , uid, gid, , theirs] = execFileSync('getent', ['passwd', 'daemon'], { encoding: 'utf8' }).split(':')
  const bySudo = { SUDO_UID: uid, SUDO_GID: gid }
  assert.equal(started({}), `0 0 true ${home}`, 'root’s own')
  assert.equal(started(bySudo), `${uid} ${gid} true ${theirs}`)
  assert.equal(started({ ...bySudo, XDG_CONFIG_HOME: '/srv/app' }), `0 0 true ${home}`, 'in a folder that they name')
  mkdirSync(join(home, '.config/App'), { recursive: true })
  assert.equal(started(bySudo), `0 0 true ${home}`, 'as before, where their bots are')
  chownSync(home, 12345, 12346)
  assert.equal(started({}), `12345 12346 true ${home}`)
})
