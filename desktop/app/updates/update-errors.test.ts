import assert from 'node:assert/strict'
import { test } from 'node:test'
import { UPDATE_TEXT, updateErrorCode, updateErrorMessage, updateErrorNeedsPerson } from './update-errors.ts'

const FEED = 'ERR_UPDATER_INVALID_RELEASE_FEED'

test('a failure is told by what the person can do about it, whatever words came with it', () => {
  const notes = '\nXML:\n<notes>signature, certificate, checksum, 404, ENOSPC</notes>'
  const cases: [message: string, told: string | undefined, code?: string][] = [
    ['sha512 checksum mismatch; ENOSPC', 'integrity'],
    ['signed by another certificate', 'integrity', 'ERR_UPDATER_INVALID_SIGNATURE'],
    ['écriture impossible', 'disk', 'ENOSPC'],
    ['Read-only file system', 'permission'],
    ['EBUSY: rename', 'busy'],
    ['connection failed', 'tls', 'UNABLE_TO_VERIFY_LEAF_SIGNATURE'],
    ['self-signed certificate', 'tls', 'DEPTH_ZERO_SELF_SIGNED_CERT'],
    [`HttpError: 504 Gateway Time-out\n<p>404${notes}`, 'network', FEED],
    [`TypeError: Cannot read properties of null${notes}`, 'feed', FEED],
    ['Cannot find latest.yml: 404', 'feed'],
    ['HTTP 503 Service Unavailable', 'network'],
    ['HTTP failed\nafter 512 bytes', undefined],
    [UPDATE_TEXT.prepareTimeout, 'prepareTimeout'],
    [`unknown failure${notes}`, undefined],
  ]
  for (const [message, told, code] of cases)
    assert.equal(updateErrorCode(Object.assign(new Error(message), { code })), told, message)
  assert.equal(updateErrorMessage(new Error('EPERM: unlink /home/me/a')), UPDATE_TEXT.permission)
  assert.deepEqual([null, 'odd'].map(updateErrorMessage), ['Update failed', 'odd'])
  const needy = ['code signature is invalid', 'ENOSPC', 'EPERM', 'EBUSY', 'ETIMEDOUT', 'Cannot find a.yml', 'odd']
  assert.deepEqual(needy.map(updateErrorNeedsPerson), [true, true, true, true, false, false, false])
})
