import { hash } from 'node:crypto'
import { DEFAULT_FOLDER, DEFAULT_REMOTE_PORT, isFolder, isPort } from './allowed.ts'

/** What keeps the server running there, as the person's own user. */
export type Keeper = 'systemd' | 'launchd'

export interface ServiceLayout {
  readonly home: string
  readonly command: readonly string[]
  readonly env: Readonly<Record<string, string>>
  readonly log: string
  /** launchd knows an agent by a name in its file. */
  readonly label: string
}

/** What the service is called. Each folder has a server of its own, and the usual one the plain names. */
export function serviceNames(folder: string): Readonly<Record<Keeper, string>> {
  const own = folder === DEFAULT_FOLDER ? '' : hash('sha256', folder).slice(0, 8)
  return {
    systemd: `marlzelk-server${own && `-${own}`}.service`,
    launchd: `com.marlzelk.server${own && `.${own}`}`,
  }
}

export function serviceLayout({
  home,
  folder = DEFAULT_FOLDER,
  port = DEFAULT_REMOTE_PORT,
  nodeVersion,
}: {
  home: string
  folder?: string
  port?: number
  nodeVersion: string
}): ServiceLayout {
  if (!isFolder(folder) || !isPort(port)) throw new Error('layout')
  const root = `${onOneLine(home)}/${folder}`
  const bin = `${root}/node/${nodeVersion}/bin`
  const dataDir = `${root}/data`
  const entry = `${root}/current/node_modules/marlzelk/dist-server/marlzelk.js`
  return {
    home,
    command: [`${bin}/node`, entry, 'serve', '--port', String(port), '--data-dir', dataDir],
    env: {
      HOME: home,
      KIV_DATA_DIR: dataDir,
      // The server leaves its updates to the app.
      KIV_INSTALLED_BY: 'desktop-ssh',
      PATH: [bin, `${home}/.local/bin`, '/usr/local/bin', '/opt/homebrew/bin', '/usr/bin', '/bin'].join(':'),
    },
    log: `${root}/logs/service.log`,
    label: serviceNames(folder).launchd,
  }
}

export const serviceFile: Readonly<Record<Keeper, (layout: ServiceLayout) => string>> = {
  systemd: ({ command, env }) => `# Written by the Zelk app. Setting the server up again from the app rewrites it.
[Unit]
Description=Zelk server
After=network-online.target

[Service]
Type=simple
WorkingDirectory=~
${Object.entries(env)
  .map(([name, value]) => `Environment=${unitQuote(`${name}=${value}`)}`)
  .join('\n')}
ExecStart=${command.map((word) => unitQuote(word).replaceAll('$', '$$$$')).join(' ')}
Restart=always
RestartSec=3
KillMode=mixed
TimeoutStopSec=30

[Install]
WantedBy=default.target
`,
  launchd: ({ home, command, env, log, label }) => `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
	<key>Label</key>
	${text(label)}
	<key>ProgramArguments</key>
	<array>
${command.map((word) => `\t\t${text(word)}`).join('\n')}
	</array>
	<key>EnvironmentVariables</key>
	<dict>
${Object.entries(env)
  .map(([name, value]) => `\t\t<key>${name}</key>\n\t\t${text(value)}`)
  .join('\n')}
	</dict>
	<key>WorkingDirectory</key>
	${text(home)}
	<key>RunAtLoad</key>
	<true/>
	<key>KeepAlive</key>
	<true/>
	<key>StandardOutPath</key>
	${text(log)}
	<key>StandardErrorPath</key>
	${text(log)}
</dict>
</plist>
`,
}

/** For systemd, to which a "%" begins a name of its own. A "$" does so only where it starts a program. */
const unitQuote = (value: string) => `"${value.replace(/["\\]/g, '\\$&').replaceAll('%', '%%')}"`

const text = (value: string) =>
  `<string>${value.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')}</string>`

function onOneLine(value: string): string {
  if (/[\r\n\0]/.test(value)) throw new Error('a service file value cannot hold a line break')
  return value
}
