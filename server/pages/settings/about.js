import { facts, group, operation, toggle } from '../shared/controls.js'

export default ({ fwb }) => [
  group(
    'This app',
    undefined,
    facts(async () => ({
      Version: fwb.app.version,
      ...(fwb.desktopProfile && { 'Belongs to': (await fwb.desktopProfile.systemName()) ?? 'nobody by name' }),
    })),
    fwb.openAtLogin &&
      toggle('Open Marlzelk when you sign in to this computer', {
        read: async () => (await fwb.openAtLogin.state()).on,
        change: async (on) => (await fwb.openAtLogin.set(on)).on,
      }),
  ),
  fwb.openLogsFolder &&
    group(
      'When something is wrong',
      undefined,
      operation('Open the logs', () => fwb.openLogsFolder()),
      operation('Save a report…', () => fwb.exportDiagnostics()),
    ),
  group(
    'What this desktop can do',
    undefined,
    operation('Ask', () => fwb.getCapabilities()),
  ),
]
