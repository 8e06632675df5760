import { type SpawnOptions, spawn } from 'node:child_process'

/** What opens an empty terminal, the person's own choice first. */
const TERMINALS: Partial<Record<NodeJS.Platform, readonly (readonly string[])[]>> = {
  darwin: [['osascript', '-e', 'tell application "Terminal" to activate']],
  // The hidden shell starts a second one, which gets a console window of its own.
  win32: [['powershell.exe', '-NoProfile', '-NonInteractive', '-Command', 'Start-Process powershell.exe']],
  linux: [['x-terminal-emulator'], ['gnome-terminal'], ['konsole'], ['xterm']],
}

/** Opens a terminal window with nothing in it. Answers whether one has started. */
export async function openBlankTerminal(platform: NodeJS.Platform = process.platform): Promise<boolean> {
  for (const [program = '', ...args] of TERMINALS[platform] ?? []) {
    if (await starts(program, args, { stdio: 'ignore', windowsHide: true, detached: platform === 'linux' })) return true
  }
  return false
}

const starts = (program: string, args: readonly string[], options: SpawnOptions) =>
  new Promise<boolean>((settle) => {
    const child = spawn(program, args, options)
    child.once('spawn', () => settle(true))
    child.once('error', () => settle(false))
    child.unref()
  }).catch(() => false)
