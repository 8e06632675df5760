/**
 * Programs of the system that name the program in front, one a line, for as long as the app runs. They read no title, no
 * address and nothing that is on the screen.
 */
export function foregroundCommand(
  platform: NodeJS.Platform,
  { parentPid, everyMs }: { readonly parentPid: number; readonly everyMs: number },
): { readonly file: string; readonly args: readonly string[] } | undefined {
  const seconds = Math.max(1, Math.round(everyMs / 1_000))
  if (platform === 'win32') {
    const encoded = Buffer.from(windowsScript(parentPid, seconds), 'utf16le').toString('base64')
    const quietly = ['-NoProfile', '-NonInteractive', '-WindowStyle', 'Hidden']
    return { file: 'powershell.exe', args: [...quietly, '-EncodedCommand', encoded] }
  }
  if (platform === 'darwin') return { file: '/usr/bin/osascript', args: ['-e', macScript(parentPid, seconds)] }
  return undefined
}

const windowsScript = (parentPid: number, seconds: number) => `
$ErrorActionPreference = 'SilentlyContinue'
try { [Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false } catch {}
Add-Type -Namespace Marlzelk -Name Front -MemberDefinition @'
[DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
[DllImport("user32.dll")] public static extern uint GetWindowThreadProcessId(IntPtr window, out uint processId);
'@
$parent = ${parentPid}
while ($true) {
  if ($parent -gt 0 -and -not (Get-Process -Id $parent)) { exit 0 }
  $name = ''
  $window = [Marlzelk.Front]::GetForegroundWindow()
  if ($window -ne [IntPtr]::Zero) {
    $owner = [uint32]0
    [void][Marlzelk.Front]::GetWindowThreadProcessId($window, [ref]$owner)
    if ($owner -gt 0) {
      $process = Get-Process -Id $owner
      if ($process) { $name = $process.ProcessName }
    }
  }
  try { [Console]::Out.WriteLine($name); [Console]::Out.Flush() } catch { exit 0 }
  Start-Sleep -Seconds ${seconds}
}
`

/** Its \`log\` writes to the error output. Nothing else would end it after an app that was killed. */
const macScript = (parentPid: number, seconds: number) => `
repeat
  try
    do shell script "kill -0 ${parentPid}"
  on error
    exit repeat
  end try
  set frontName to ""
  try
    tell application "System Events" to set frontName to name of first application process whose frontmost is true
  end try
  log frontName
  delay ${seconds}
end repeat
`
