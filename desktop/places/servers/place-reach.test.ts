import assert from 'node:assert/strict'
import { test } from 'node:test'
import { placeReach } from './place-reach.ts'

test('only what a look at a server has shown is named', () => {
  const lan = 'http://192.168.1.20:8799'
  const tailnet = 'http://mini.tail1234.ts.net:8799'
  const failing = (cause?: string) => ({ state: 'cantReach', cause })
  const cases: [Parameters<typeof placeReach>[0], ReturnType<typeof placeReach>][] = [
    [{ origin: lan, status: failing('refused') }, 'not-running'],
    [{ origin: lan, status: failing('constructor') }, 'unreachable'],
    [{ origin: lan, status: failing() }, 'unreachable'],
    [{ origin: lan, status: { state: 'reconnecting', cause: 'refused' } }, undefined],
    [{ origin: lan, status: { state: 'connected', behind: true } }, 'needs-update'],
    [{ origin: lan }, undefined],
    [{ origin: 'http://[::1]:8799', status: failing('dns') }, 'this-machine-only'],
    [{ origin: 'http://127.0.0.1:49152', status: failing('refused'), tunnelled: true }, 'unreachable'],
    [{ origin: 'http://127.0.0.1:49152', status: failing('notZelk'), tunnelled: true }, 'something-else'],
    [{ origin: 'https://zelk.example', status: failing('dns') }, 'address-unknown'],
    [{ origin: tailnet, status: failing('dns') }, 'other-network'],
    [{ origin: tailnet, status: failing('dns'), onTailnet: false }, 'tailscale-off'],
    [{ origin: tailnet, status: failing('noRoute') }, 'not-answering'],
    [{ origin: tailnet, status: failing('certificate'), onTailnet: false }, 'certificate'],
    [{ origin: tailnet, otherTailnet: true }, 'other-network'],
    [{ origin: tailnet, otherTailnet: true, status: { state: 'reconnecting' } }, undefined],
  ]
  for (const [given, reach] of cases) assert.equal(placeReach(given), reach, JSON.stringify(given))
})
