import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

/**
 * Files of tests run side by side, but every app wants the same few ports. So whoever imports this runs in a network of
 * its own, where that is allowed. Elsewhere it waits for its turn, and has it until its process ends.
 */
const isRoot = process.getuid?.() === 0
const asOrdinaryUser = isRoot ? [] : ['--user', '--map-current-user', '--keep-caps', '--mount']
// What is root's is nobody's in there, and ssh takes no settings from nobody.
const settings = isRoot ? 'true' : 'own=$(mktemp -d) && cp -r /etc/ssh/. "$own" && mount --bind "$own" /etc/ssh'
// What an ordinary user may do in there to make that network is nothing for the app.
const { KIV_TEST_NETWORK: network = 'true' } = process.env
const begin = `ip link set lo up && ${settings} && ${network} && exec setpriv --inh-caps=-all --ambient-caps=-all "$@"`
const [enter, ...how] = ['unshare', ...asOrdinaryUser, '--net', 'sh', '-c', begin, 'sh'] as const
if (!process.env.KIV_TEST_IN_OWN_NETWORK) {
  const mayHaveOwn = isRoot || !process.env.KIV_TEST_REAL_OWNERS
  if (mayHaveOwn && spawnSync(enter, [...how, 'true']).status === 0) await runAnew()
  else await takeTurn()
}

/** The same file with the same output, for which this process only stands in. */
async function runAnew(): Promise<never> {
  const again = spawn(enter, [...how, process.execPath, ...process.execArgv, ...process.argv.slice(1)], {
    env: { ...process.env, KIV_TEST_IN_OWN_NETWORK: '1' },
    stdio: 'inherit',
  })
  for (const signal of ['SIGTERM', 'SIGINT'] as const) process.on(signal, () => again.kill(signal))
  const [code] = await once(again, 'exit')
  process.exit(code ?? 1)
}

async function takeTurn() {
  const turn = createServer().unref()
  for (;;) {
    // A name that the system keeps only for as long as somebody listens there.
    const taken = await Promise.race([
      once(turn.listen('\0marlzelk-app-tests'), 'listening').then(() => false),
      once(turn, 'error').then(() => true),
    ]).catch(() => true)
    if (!taken) return
    await sleep(200)
  }
}
