import type { ServerProbeProblem } from './server-probe.ts'

/** The sentence for each problem, which is filled with the `host` and an `example` of an address. */
export const CONNECT_PROBLEM_KEYS: Readonly<Record<ServerProbeProblem, string>> = {
  empty: 'native.connect.empty',
  codeOnly: 'native.connect.codeOnly',
  emailCode: 'native.connect.emailCode',
  oldCode: 'native.connect.oldCodeDevices',
  scriptKey: 'native.connect.scriptKey',
  notACode: 'native.connect.notACode',
  publicHttp: 'native.connect.publicHttp',
  phoneLink: 'native.connect.phoneLink',
  notAnAddress: 'native.connect.notAnAddress',
  unreachable: 'native.connect.unreachable',
  dns: 'native.connect.dns',
  certificate: 'native.connect.certificate',
  notZelk: 'native.connect.notZelk',
  desktopApp: 'native.connect.desktopAppDevices',
  desktopAppTailnet: 'native.connect.desktopAppTailnetDevices',
  loopback: 'native.connect.loopback',
  localNetwork: 'native.connect.localNetwork',
  tailscaleOff: 'native.connect.tailscaleOff',
  otherTailnet: 'native.connect.otherTailnet',
  tailnetBlocked: 'native.connect.tailnetBlocked',
  tailnetSilent: 'native.connect.tailnetSilentDevices',
}
