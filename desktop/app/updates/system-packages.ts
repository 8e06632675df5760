import { existsSync } from 'node:fs'
import { join } from 'node:path'

/** Whatever it holds, a shell reads this back as one word. */
const shellQuote = (value: string) => `'${value.replaceAll("'", "'\\''")}'`

/** Bare `rpm` is the last resort: it brings nothing along that the package needs. The file comes as `$0`. */
const INSTALL_RPM = `has() { command -v "$1" >/dev/null 2>&1; }
has dnf && exec dnf install --nogpgcheck -y "$0"
has yum && exec yum install --nogpgcheck -y "$0"
has zypper && exec zypper --non-interactive --no-refresh install --allow-unsigned-rpm -f "$0"
exec rpm -Uvh --replacepkgs --replacefiles "$0"`.replaceAll('\n', '; ')

/** Packages that the system installs: what does it there, and the command for a file whose name is quoted. */
const KINDS: ReadonlyMap<string, { readonly managers: readonly string[]; command(file: string): string }> = new Map([
  ['deb', { managers: ['apt-get'], command: (file: string) => `sudo apt-get install -y ${file}` }],
  [
    'rpm',
    {
      managers: ['dnf', 'yum', 'zypper', 'rpm'],
      command: (file: string) => `sudo sh -c ${shellQuote(INSTALL_RPM)} ${file}`,
    },
  ],
  ['pacman', { managers: ['pacman'], command: (file: string) => `sudo pacman -U ${file}` }],
])

export const isSystemPackage = (type: string) => KINDS.has(type)
export const managersOf = (type: string) => KINDS.get(type)?.managers ?? []

/** What installs this kind of package on this very computer: one can be unpacked where nothing does. */
export function packageManagerFor(type: string, { PATH = '' } = process.env): string | undefined {
  const folders = PATH.split(':').filter(Boolean)
  return managersOf(type).find((manager) => folders.some((folder) => existsSync(join(folder, manager))))
}

export const packageInstallCommand = (type: string, file: string) => KINDS.get(type)?.command(shellQuote(file))
