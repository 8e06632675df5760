import { rmSync, writeFileSync } from 'node:fs'
import { openTailscale } from './tailscale.ts'

/** Answers as Tailscale's command-line tool does. */
const [, , folder = '', ...words] = process.argv
const tailscale = openTailscale(folder)
const { state, name, addresses, certificates, served, refusesToServe, peers } = tailscale.state()
const tailnet = name.slice(name.indexOf('.') + 1)
const said = words.join(' ')
const httpsPort = /^serve --https=(\d+) http:\/\/127\.0\.0\.1:\d+$/.exec(said)?.[1]
const portIn = (session: string) => /--https=(\d+)/.exec(session)?.[1] ?? ''

if (said === 'status --json') print(status())
else if (said === 'serve status --json') print({ TCP: ports(served.map(String)), Foreground: sessions() })
else if (said === 'switch --list') console.log(`ID    Tailnet       Account\nab12  ${tailnet}  ada@example.com*`)
else if (httpsPort) serve(httpsPort)
else fail(`unknown command: ${said}`)

function status() {
  const machine = { DNSName: `${name}.`, TailscaleIPs: addresses }
  return {
    BackendState: state,
    Self: machine,
    CertDomains: certificates ? [name] : null,
    CurrentTailnet: { Name: 'ada@example.com', MagicDNSSuffix: tailnet },
    Peer: Object.fromEntries(
      peers.map(({ name, online }, at) => [
        `nodekey:${at}`,
        {
          ID: `n${at}`,
          HostName: name,
          DNSName: `${name}.${tailnet}.`,
          TailscaleIPs: [`100.64.0.${at + 1}`],
          Online: online,
        },
      ]),
    ),
  }
}

function serve(port: string) {
  if (refusesToServe) return fail('Access denied: serve config denied')
  if ([...served.map(String), ...tailscale.serving().map(portIn)].includes(port)) return fail('listener already exists')
  // Without certificates, it waits until the person has followed a link.
  const file = tailscale.fileOf(process.pid)
  if (certificates) writeFileSync(file, said)
  setInterval(() => {}, 60_000)
  process.on('SIGTERM', () => {
    rmSync(file, { force: true })
    process.exit(0)
  })
}

function sessions() {
  return Object.fromEntries(tailscale.serving().map((session, at) => [at, { TCP: ports([portIn(session)]) }]))
}

function ports(numbers: readonly string[]) {
  return Object.fromEntries(numbers.map((number) => [number, { HTTPS: true }]))
}

function print(value: object) {
  console.log(JSON.stringify(value))
}

function fail(why: string) {
  console.error(why)
  process.exitCode = 1
}
