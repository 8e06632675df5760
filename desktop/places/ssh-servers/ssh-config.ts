/** A name that goes onto a command line: it never begins with a "-". */
export const ALIAS = /^[A-Za-z0-9][\w.-]{0,127}$/

/** Where people keep their git remotes, and nothing can be installed. */
const CODE_HOSTS = [
  'github.com',
  'gitlab.com',
  'bitbucket.org',
  'codeberg.org',
  'ssh.dev.azure.com',
  'vs-ssh.visualstudio.com',
  'source.developers.google.com',
]

/** Where a Host of the person's configuration leads. */
export interface SshDestination {
  readonly hostname: string | null
  readonly user: string | null
  readonly port: number
}

/** The names under which a configuration knows machines, without its patterns. */
export function sshConfigHosts(text: string): string[] {
  const names = valuesOf(text, 'host').filter((name) => !/[*?!]/.test(name) && ALIAS.test(name))
  return [...new Set(names)]
}

/** The files that it includes, as it names them. */
export const sshConfigIncludes = (text: string, sshDir: string): string[] =>
  valuesOf(text, 'include').map((path) => (/^[/~]/.test(path) ? path : `${sshDir}/${path}`))

function valuesOf(text: string, keyword: string): string[] {
  const line = new RegExp(`^${keyword}(?:\\s*=|\\s)(.*)$`, 'i')
  return text.split(/\r?\n/).flatMap((written) => {
    const [, values = ''] = line.exec(written.replace(/#.*/, '').trim()) ?? []
    return values
      .split(/\s+/)
      .map((value) => value.replace(/^"|"$/g, ''))
      .filter(Boolean)
  })
}

/** Reads what `ssh -G` says of a name. */
export function parseSshG(text: string): SshDestination {
  const value = (keyword: string) => new RegExp(`^${keyword} (.*)$`, 'im').exec(text)?.[1]?.trim() || null
  const port = Number(value('port'))
  return { hostname: value('hostname'), user: value('user'), port: Number.isInteger(port) && port > 0 ? port : 22 }
}

/** Whether it can be a machine of the person's own. */
export function offeredHost({ hostname }: Pick<SshDestination, 'hostname'>): boolean {
  const name = `.${hostname?.toLowerCase()}`
  return !CODE_HOSTS.some((host) => name.endsWith(`.${host}`))
}
