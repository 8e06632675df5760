import assert from 'node:assert/strict'
import { test } from 'node:test'
import { managedCompanionTunnelAccess, withManagedCompanionTunnelAccess } from './address-fields.ts'
import { type AddressNeed, managedEndpointNeed } from './address-need.ts'

const MONTH = 30 * 86_400_000
const now = 2 * MONTH

test('only a list of devices that was surely read says that no phone needs the address', () => {
  const phone = { id: 'p1' }
  const away = { id: 'p2', lastSeenAt: now - MONTH - 1 }
  const cases: [object | null, AddressNeed][] = [
    [null, null],
    [{ enabled: false, devices: [] }, null],
    [{ error: 'port taken', devices: [] }, null],
    [{ devices: [], devicesUnreadable: true }, null],
    [{ devices: 'none' }, null],
    [{ devices: [] }, false],
    [{ devices: [phone] }, true],
    [{ devices: [away] }, 'unused'],
    [{ devices: [away], connectedDeviceIds: ['p2'] }, true],
    [{ devices: [{ ...away, lastSeenAt: now - MONTH }] }, true],
    [{ devices: [{ ...away, lastSeenAt: now + MONTH }] }, true],
    [{ devices: [], pairing: { code: '1' } }, true],
    // Whoever can come by the relay needs none.
    [{ devices: [], pairing: { code: '1' }, e2e: { enabled: true } }, false],
    [{ devices: [{ ...phone, e2eAt: 5 }], e2e: { enabled: true } }, false],
    [{ devices: [{ ...phone, e2eAt: 5 }, away], e2e: { enabled: true } }, 'unused'],
  ]
  for (const [state, need] of cases)
    assert.equal(managedEndpointNeed(state && { enabled: true, ...state }, now), need, JSON.stringify(state))
})

test('an address is served only with a whole token, and by the road that it has now', () => {
  const grant = { endpoint: { url: 'https://A.example:443/' }, connectorToken: 'c'.repeat(40) }
  const document = withManagedCompanionTunnelAccess({ managedCompanionReleaseAt: 5, kept: 1 }, grant)
  assert.deepEqual(managedCompanionTunnelAccess(document), {
    endpoint: 'https://a.example',
    token: grant.connectorToken,
  })
  assert.deepEqual([document.managedCompanionReleaseAt, document.kept], [undefined, 1])
  for (const change of [
    { managedCompanionOriginVersion: 1 },
    { managedCompanionOriginVersion: '2' },
    { managedCompanionConnectorToken: 'c'.repeat(39) },
    { managedCompanionConnectorToken: `${grant.connectorToken}\n` },
    { managedCompanionEndpointUrl: 'https://a.example/path' },
  ])
    assert.equal(managedCompanionTunnelAccess({ ...document, ...change }), undefined, JSON.stringify(change))
  assert.throws(() => withManagedCompanionTunnelAccess({}, { ...grant, endpoint: { url: 'http://a.example' } }), {
    message: 'The companion service returned an invalid managed endpoint',
  })
})
