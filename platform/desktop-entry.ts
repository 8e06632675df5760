/** The file by which a desktop knows a program. Lines without a value are left out. */
export function desktopEntry(lines: Readonly<Record<string, string | undefined>>): string {
  const given = Object.entries(lines).flatMap(([key, value]) => (value === undefined ? [] : `${key}=${escaped(value)}`))
  return ['[Desktop Entry]', 'Type=Application', ...given, ''].join('\n')
}

/** The command of a desktop entry: the program, then its arguments. */
export const commandLine = (command: readonly string[]): string => command.map(quoted).join(' ')

function quoted(argument: string) {
  // Simple openers find no program behind quotes, so they stand only where they must.
  if (/^[\w@+=:,./-]+$/.test(argument)) return argument
  // A "%" begins a field that the desktop fills in, unless it is doubled.
  return `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`
}

const signs: Readonly<Record<string, string>> = { '\\': '\\\\', '\n': '\\n', '\t': '\\t', '\r': '\\r' }
const escaped = (text: string) => text.replace(/[\\\n\t\r]/g, (sign) => signs[sign] ?? sign)
