import { join } from 'node:path'

/**
 * What no lent folder reaches, in the person's home folder: keys and sign-ins, what browsers keep, and whatever runs by
 * itself or by its bare name. All of it counts on every system; most of it is on none.
 */
const PERSONAL_SECRETS: readonly string[] = [
  // Keys and sign-ins of programs
  '.ssh',
  '.gnupg',
  '.pki',
  '.aws',
  '.azure',
  '.kube',
  '.docker',
  '.netrc',
  '.git-credentials',
  '.gitconfig',
  '.npmrc',
  '.pypirc',
  '.claude',
  '.claude.json',
  '.codex',
  '.cua',
  '.config/gh',
  '.config/gcloud',
  '.config/op',
  '.config/git',

  // What shells run as they start and end, and by a bare name
  '.profile',
  '.bashrc',
  '.bash_profile',
  '.bash_login',
  '.bash_logout',
  '.zshenv',
  '.zprofile',
  '.zshrc',
  '.zlogin',
  '.zlogout',
  '.config/fish',
  '.local/bin',
  'bin',
  'Documents/PowerShell',
  'Documents/WindowsPowerShell',

  // What starts with the desktop
  '.config/autostart',
  '.config/systemd',
  'Library/LaunchAgents',
  'AppData/Roaming/Microsoft/Windows/Start Menu/Programs/Startup',

  // Passwords that the system keeps
  '.local/share/keyrings',
  'Library/Keychains',
  'AppData/Roaming/Microsoft/Credentials',
  'AppData/Local/Microsoft/Credentials',
  'AppData/Roaming/Microsoft/Protect',
  'AppData/Roaming/Microsoft/Vault',
  'AppData/Local/Microsoft/Vault',

  // Browsers
  '.mozilla',
  '.config/google-chrome',
  '.config/chromium',
  '.config/BraveSoftware',
  '.config/microsoft-edge',
  '.cache/mozilla',
  '.cache/google-chrome',
  '.cache/chromium',
  '.cache/BraveSoftware',
  '.cache/microsoft-edge',
  'Library/Cookies',
  'Library/Safari',
  'Library/Application Support/Google/Chrome',
  'Library/Application Support/Chromium',
  'Library/Application Support/BraveSoftware',
  'Library/Application Support/Microsoft Edge',
  'Library/Application Support/Firefox',
  'Library/Application Support/Arc',
  'AppData/Local/Google/Chrome/User Data',
  'AppData/Local/Microsoft/Edge/User Data',
  'AppData/Local/BraveSoftware/Brave-Browser/User Data',
  'AppData/Roaming/Mozilla',
  'AppData/Local/Mozilla',

  // Packaged programs keep all that is theirs here, browsers too
  'snap',
  '.var/app',

  // Removed workspaces lie there, with their keys
  '.local/share/Trash',
]

export const personalSecretPaths = (home: string): string[] =>
  home ? PERSONAL_SECRETS.map((path) => join(home, ...path.split('/'))) : []
