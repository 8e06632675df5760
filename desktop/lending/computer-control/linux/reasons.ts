/** Why bots can't use this computer's screen: a code for programs, and a sentence for the person. */
const REASONS = {
  platform: ['unsupported-platform', 'Linux local control is only available on Ubuntu.'],
  architecture: ['unsupported-architecture', 'Bundled Linux local control is currently available only on x64 Ubuntu.'],
  compositor: [
    'wayland-compositor-unsupported',
    'Wayland local control is currently limited to GNOME and Omarchy (Hyprland).',
  ],
  hyprlandSession: ['wayland-session-unavailable', 'Local control requires an active Hyprland desktop session.'],
  gnomeSession: ['wayland-session-unavailable', 'Local control requires an active GNOME Wayland desktop session.'],
  session: ['desktop-session-required', 'Local control requires an interactive GNOME desktop session.'],
  display: ['display-unavailable', 'Local control requires an active Xorg display.'],

  relativePath: ['driver-path-not-absolute', 'Cua Driver path must be absolute.'],
  notThere: ['driver-not-found', 'Cua Driver was not found at {path}.'],
  nowhere: ['driver-not-found', 'Cua Driver was not found. Install it, then try again.'],
  wentAway: ['driver-not-found', 'Cua Driver changed while it was being validated.'],
  owner: ['unsafe-driver-owner', 'Cua Driver must be owned by the current user or root.'],
  folderOwner: ['unsafe-driver-owner', 'Cua Driver path component is owned by an unexpected user: {path}'],
  noFile: ['driver-not-file', 'Cua Driver must resolve to a regular file.'],
  noProgram: ['driver-not-executable', 'Cua Driver is not executable.'],
  cannotRun: ['driver-not-executable', 'Cua Driver cannot be executed.'],
  anybodyWrites: ['unsafe-driver-permissions', 'Cua Driver path is world-writable: {path}'],
  groupWrites: [
    'unsafe-driver-permissions',
    'Cua Driver path is group-writable and its group could not be proven private: {path}',
  ],
  changed: ['driver-changed', 'Cua Driver changed while it was being validated.'],
  changedAfter: ['driver-changed', 'Cua Driver changed after validation. Check the installation and try again.'],

  systemMissing: ['system-driver-missing', "Omarchy's cua-driver package is not installed."],
  systemOwner: ['system-driver-untrusted', 'The system cua-driver is not owned by root.'],
  systemPath: ['system-driver-untrusted', 'The system cua-driver failed path validation.'],
  systemPackage: [
    'system-driver-unowned',
    'pacman does not list cua-driver-bin as the owner of the system cua-driver.',
  ],

  version: ['unsupported-driver-version', 'Cua Driver {version} is not supported; install {certified}.'],
  manifest: ['manifest-failed', 'Cua Driver manifest validation failed.'],
  manifestSchema: ['unsupported-manifest', 'Cua Driver manifest schema {schema} is not supported.'],
  mcpContract: ['unsupported-manifest', 'Cua Driver returned an unsupported MCP contract.'],
  mcpMissing: ['unsupported-manifest', 'Cua Driver MCP command could not be verified.'],
  mcpOther: ['unsupported-manifest', 'Cua Driver MCP command does not match the verified binary.'],
  noJson: ['invalid-json', '{what} returned invalid JSON.'],
  noObject: ['invalid-json', '{what} returned an invalid JSON object.'],
  doctor: ['doctor-failed', 'Cua Driver diagnostics failed.'],
  doctorError: ['doctor-failed', 'Cua Driver diagnostics reported an error.'],
  doctorReport: ['invalid-doctor-report', 'Cua Driver returned an invalid doctor report.'],
  doctorProbe: ['invalid-doctor-report', 'Cua Driver returned an invalid doctor probe.'],
  noWayland: ['wayland-session-unavailable', 'Cua Driver did not confirm an active Wayland display.'],
  noXorg: ['x11-unavailable', 'Cua Driver did not confirm an Xorg display.'],
  noXorgSession: ['x11-unavailable', 'Cua Driver could not verify the Xorg session.'],
  noAccessibility: ['at-spi-unavailable', 'Cua Driver could not reach the AT-SPI accessibility bus.'],

  spawn: ['spawn-failed', 'Could not start Cua Driver: {why}'],
  timeout: ['command-timeout', 'Cua Driver did not respond in time.'],
  tooLarge: ['output-too-large', 'Cua Driver returned too much diagnostic output.'],
  inspection: ['driver-inspection-failed', 'Cua Driver could not be inspected. Check the installation and try again.'],

  handshakeTooLarge: ['handshake-too-large', 'Cua Driver handshake was too large.'],
  handshakeInvalid: ['invalid-handshake', 'Cua Driver returned an invalid handshake.'],
  handshakeTimeout: ['handshake-timeout', 'Cua Driver handshake timed out.'],
  daemonIdentity: ['invalid-daemon-metadata', 'Cua Driver daemon identity could not be verified.'],
  daemonPid: ['invalid-daemon-metadata', 'Cua Driver daemon PID does not match the owned process.'],
  daemonField: ['incompatible-daemon', 'Cua Driver daemon reported an incompatible {field}.'],
  tools: ['invalid-tool-surface', 'Cua Driver tool surface could not be verified.'],
  toolsMissing: ['incompatible-tool-surface', 'Cua Driver is missing required tools: {tools}.'],
  daemonSilent: ['daemon-start-timeout', 'Cua Driver daemon did not become ready.'],

  healthReport: ['invalid-health-report', 'Cua Driver returned an invalid Wayland health report.'],
  healthCheck: ['invalid-health-report', 'Cua Driver returned an invalid Wayland health check.'],
  healthAccessibility: [
    'at-spi-unavailable',
    'Cua Driver could not reach the AT-SPI accessibility bus in this Wayland session.',
  ],
  healthCapture: [
    'wayland-capture-unavailable',
    'Cua Driver could not reach a supported screen capture backend in this Wayland session.',
  ],
  healthHyprland: [
    'wayland-health-failed',
    'Cua Driver could not verify the Hyprland control backend. Check that cua-hyprland-plugin is enabled, then try again.',
  ],
  healthHelper: [
    'wayland-helper-required',
    'The Cua WinRects helper is not active. Install it, then sign out and back in once.',
  ],
  healthPortal: ['wayland-portal-unavailable', 'The GNOME Remote Desktop portal is not available for local control.'],
  healthGnome: ['wayland-health-failed', 'Cua Driver could not verify the GNOME Wayland control backend.'],

  off: ['opt-in-required', 'Local control is off until you enable the beta.'],
  turnedOff: ['opt-in-required', 'Local control is disabled.'],
  checking: ['checking-driver', 'Checking Cua Driver and the desktop session…'],
  starting: ['starting-daemon', 'Starting the private Cua Driver runtime…'],
  privateFolder: ['unsafe-runtime-directory', 'Private CUA path is not a directory: {path}'],
  privateOwner: ['unsafe-runtime-directory', 'Private CUA directory has an unexpected owner: {path}'],
  longPath: ['socket-path-too-long', 'The private Cua Driver socket path is too long for this Linux installation.'],
  start: [
    'runtime-start-failed',
    'The private Cua Driver runtime could not start. Check the installation and try again.',
  ],
  daemonStart: ['daemon-start-failed', 'Cua Driver could not start.'],
  exited: ['daemon-exited', 'Cua Driver stopped unexpectedly. Try again before using this computer.'],
  hyprlandLost: ['wayland-health-lost', 'The Hyprland control backend is no longer available.'],
  gnomeLost: ['wayland-health-lost', 'The GNOME Wayland control backend is no longer available.'],
  appStopped: ['app-stopped', 'Local control is not running.'],
  restarts: ['runtime-stopped', 'Local control is not running.'],
  invalidBundle: ['bundled-driver-invalid', 'The bundled Cua Driver failed integrity validation.'],
} as const satisfies Readonly<Record<string, readonly [code: string, message: string]>>

export type Reason = keyof typeof REASONS

export interface Why {
  readonly reasonCode: string
  readonly message: string
}

export function why(reason: Reason, named: Readonly<Record<string, unknown>> = {}): Why {
  const [reasonCode, message] = REASONS[reason]
  return { reasonCode, message: message.replace(/\{(\w+)\}/g, (_, name) => String(named[name])) }
}

/** The same, thrown: `details` go into the record that tells of it. */
export class Trouble extends Error {
  readonly code: string
  readonly details: Readonly<Record<string, unknown>>

  constructor(
    reason: Reason,
    named?: Readonly<Record<string, unknown>>,
    details: Readonly<Record<string, unknown>> = {},
  ) {
    const { reasonCode, message } = why(reason, named)
    super(message)
    this.code = reasonCode
    this.details = details
  }
}
