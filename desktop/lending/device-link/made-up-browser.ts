import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { basename, join } from 'node:path'
import { takeWebSocket } from '../../../server/web-socket.ts'

/** Started as a browser, it lets itself be driven and closed. One called "mute" tells no port, and "deaf" a wrong one. */
const argument = (name: string) =>
  process.argv.find((one) => one.startsWith(`--${name}=`))?.slice(name.length + 3) ?? ''
const folder = argument('user-data-dir')
const inFolder = (name: string) => join(folder, name)
// Two at once would spoil what is stored.
if (existsSync(inFolder('in-use'))) process.exit(1)
writeFileSync(inFolder('in-use'), argument('proxy-server'))

// What started it has the real one in a sandbox, which ends with that. It may have ended before this ran.
const above = process.ppid
setInterval(() => (process.ppid === above && existsSync(folder)) || process.exit(), 100)

const server = createServer()
server.on('upgrade', (request, socket) => {
  const line = takeWebSocket(request, socket, (message) => {
    if (!String(message).includes('Browser.close')) return line.send(message)
    setTimeout(() => {
      rmSync(inFolder('in-use'))
      process.exit(0)
    }, 50)
  })
})
server.listen(0, '127.0.0.1', () => {
  const port = basename(folder) === 'deaf' ? 1 : (server.address() as AddressInfo).port
  if (basename(folder) !== 'mute') writeFileSync(inFolder('DevToolsActivePort'), `${port}\n/devtools/browser/REAL`)
})
