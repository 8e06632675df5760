// @ts-check
import { spawn } from 'node:child_process'
import { connect, createServer } from 'node:net'

// Runs beside a bot's browser, in a network where nobody else is. It gives the app the port at which the browser's pages ask for
// all sites, and a connection to the browser whenever the app wants one. There is no other way in or out.
const [engine = '', ...args] = process.argv.slice(2)
/** @type {{ port: number, path: string } | undefined} */
let driven

const gate = createServer().listen(0, '127.0.0.1', () => {
  const { port } = /** @type {import('node:net').AddressInfo} */ (gate.address())
  process.send?.('gate', gate, () => gate.close())
  spawn(engine, [...args, `--proxy-server=socks5://127.0.0.1:${port}`], { stdio: 'ignore' })
    .on('error', () => process.exit(1))
    .on('exit', () => process.exit())
})

process.on('message', (/** @type {NonNullable<typeof driven>} */ browser) => {
  driven = browser
  const way = connect(browser.port, '127.0.0.1')
  way.on('connect', () => process.send?.('way', way))
  way.on('error', () => process.send?.('none'))
})

// The app has done with it. A signal would lose what the browser saved in the last seconds.
process.on('disconnect', () => {
  if (!driven) process.exit()
  const line = new WebSocket(`ws://127.0.0.1:${driven.port}${driven.path}`)
  line.onopen = () => line.send(JSON.stringify({ id: 1, method: 'Browser.close' }))
})
// It may have done with it before this ran.
if (!process.connected) process.exit()
