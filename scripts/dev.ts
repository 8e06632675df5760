import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** Runs the app unpackaged, on the page of a development server that starts again as its files change. */
const port = '5199'
const run = (args: string[], env: object) =>
  spawn(process.execPath, args, { stdio: 'inherit', env: { ...process.env, ...env } })

const dataDir = join(homedir(), '.marlzelk-development')
const server = run(['--watch', 'server/index.ts'], { KIV_PORT: port, KIV_DATA_DIR: dataDir })
const app = run(['desktop/boot.js', ...process.argv.slice(2)], {
  KIV_DEVELOPMENT: '1',
  KIV_DEVELOPMENT_PAGE: `http://127.0.0.1:${port}`,
})
app.on('exit', (code) => {
  server.kill()
  process.exit(code ?? 1)
})
