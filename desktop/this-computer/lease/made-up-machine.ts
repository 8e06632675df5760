import { type Machine, thisMachine } from './machine.ts'

type Signal = 'ESRCH' | 'EPERM' | 'EIO' | undefined

/** For tests: a machine of any system, with its own identity, on which process 42 has written a record. */
export function madeUpMachine(
  platform: NodeJS.Platform,
  {
    signal,
    texts = {},
    programs = {},
    uptime = 5_000,
    diskKind = 0xef53,
  }: {
    signal?: Signal
    texts?: Record<string, string>
    programs?: Record<string, string>
    uptime?: number
    diskKind?: number
  } = {},
) {
  const allTexts: Record<string, string> = {
    '/proc/sys/kernel/random/boot_id': 'this-boot\n',
    '/proc/self/ns/pid': 'pid:[4026]',
    '/proc/1/comm': 'systemd\n',
    '/etc/machine-id': `${'A1'.repeat(16)}\n`,
    '/proc/42/stat': linuxStat({ start: 700 }),
    ...texts,
  }
  const allPrograms: Record<string, string> = {
    sysctl: 'this-boot\n',
    ioreg: '  "IOPlatformUUID" = "A1A1A1A1-0000-4000-8000-A1A1A1A1A1A1"\n',
    reg: '\r\n    MachineGuid    REG_SZ    a1a1a1a1-0000-4000-8000-a1a1a1a1a1a1\r\n\r\n',
    ...programs,
  }
  const ran: string[] = []
  const answer = (from: Record<string, string>, key: string) => {
    const text = from[key]
    if (text === undefined) throw Object.assign(new Error(`no ${key}`), { code: 'ENOENT' })
    return text
  }
  const machine: Machine = {
    ...thisMachine,
    platform,
    pid: 42,
    parentPid: 7,
    env: {},
    files: {
      ...thisMachine.files,
      read: (path) => (/^\/(proc|etc|var)\//.test(path) ? answer(allTexts, path) : thisMachine.files.read(path)),
      exists: (path) => path in allTexts,
      linkTarget: (path) => answer(allTexts, path),
      realPath: (path) => path,
      diskKind: () => diskKind,
    },
    run(program, args) {
      const [name = ''] = /[^\\/]+$/.exec(program.replace('.exe', '')) ?? []
      const key = name === 'powershell' && args.at(-1)?.includes('CreationDate') ? 'powershell creation' : name
      ran.push(key)
      return answer(allPrograms, key)
    },
    signal() {
      if (signal) throw Object.assign(new Error(signal), { code: signal })
    },
    hostName: () => 'this-host',
    home: () => '/Users/me',
    now: () => 1_763_300_000_000,
    uptimeSeconds: () => uptime,
    known: {},
  }
  return { ...machine, ran }
}

export const linuxStat = ({ start = 700, state = 'S', threads = 1 }) =>
  `42 (a (b) c) ${state} ${'0 '.repeat(16)}${threads} 0 ${start} 0 0`
