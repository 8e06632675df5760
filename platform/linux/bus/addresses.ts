import { spawn } from 'node:child_process'
import { networkInterfaces } from 'node:os'
import { createInterface } from 'node:readline'

/** Bridges of containers and virtual machines have addresses without any network behind them. */
export const virtual = /^(docker|br-|veth|virbr|vmnet|vboxnet|lxc|lxd)/

/** Tells of each address that this computer gains or loses in a network. Answers how to end that. */
export function watchAddresses(changed: () => void, env: NodeJS.ProcessEnv): () => void {
  const known = new Set(
    Object.entries(networkInterfaces()).flatMap(([name, found = []]) =>
      found.map(({ address }) => `${name} ${address}`),
    ),
  )
  // It ends with its input, so also when this process is killed.
  const watcher = spawn('sh', ['-c', 'ip -o monitor address & read _; kill $!'], {
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
  })
  watcher.on('error', () => {})
  watcher.stdin.on('error', () => {})
  createInterface({ input: watcher.stdout }).on('line', (line) => {
    const [, gone, name = '', address] = /^(Deleted )?\d+: (\S+) +inet6? ([^\s/]+)/.exec(line) ?? []
    const one = `${name} ${address}`
    // It is also told that an address stays for longer.
    if (!address || virtual.test(name) || known.has(one) === !gone) return
    if (gone) known.delete(one)
    else known.add(one)
    changed()
  })
  return () => void watcher.stdin.end()
}
