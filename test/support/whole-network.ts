import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { createServer } from 'node:net'
import type { TestContext } from 'node:test'

/**
 * Imported before all others, it makes every address of the test's own network this computer's: whatever leaves the app, or
 * the engine under it, arrives here.
 */
process.env.KIV_TEST_NETWORK = [
  'ip link add eth0 type veth peer name eth1',
  'ip addr add 10.9.0.2/24 dev eth0',
  'ip link set eth0 up',
  'ip link set eth1 up',
  'ip route add local default dev lo',
  // The ports of names and of the web are few people's to take.
  'echo 0 >/proc/sys/net/ipv4/ip_unprivileged_port_start',
].join(' && ')

/** Somewhere in the world, where nobody is. */
const ANYWHERE = Buffer.from([203, 0, 113, 7])

/** Answers for every name, and notes all names that are asked for and whoever is connected to. */
export async function hearNetwork(t: TestContext) {
  const heard: string[] = []
  const names = createSocket('udp4', (question, { port, address }) => {
    const parts: string[] = []
    let at = 12
    for (let size = question[at] ?? 0; size; size = question[at] ?? 0) {
      parts.push(question.toString('latin1', at + 1, at + 1 + size))
      at += size + 1
    }
    heard.push(`name ${parts.join('.')}`)
    const isIpv4 = question.readUInt16BE(at + 1) === 1
    const head = Buffer.from(question.subarray(0, at + 5))
    // An answer, with one question and as many answers, and nothing more.
    head.writeUInt16BE(0x8180, 2)
    for (const [place, count] of [1, Number(isIpv4), 0, 0].entries()) head.writeUInt16BE(count, 4 + 2 * place)
    const found = Buffer.concat([Buffer.from([0xc0, 12, 0, 1, 0, 1, 0, 0, 0, 60, 0, 4]), ANYWHERE])
    names.send(isIpv4 ? Buffer.concat([head, found]) : head, port, address)
  })
  names.bind(53)
  await once(names, 'listening')
  t.after(() => names.close())

  for (const port of [80, 443]) {
    const web = createServer((socket) => {
      heard.push(`connection to ${socket.localAddress}:${port}`)
      socket.on('error', () => {})
    }).listen(port, '0.0.0.0')
    await once(web, 'listening')
    t.after(() => web.close())
  }
  return heard
}
