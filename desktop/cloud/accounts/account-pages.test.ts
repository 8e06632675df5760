import assert from 'node:assert/strict'
import test from 'node:test'
import type { Sender } from '../../../platform/hub.ts'
import type { RemoteEntry } from '../../ground/saved-places/environments.ts'
import { createAccountPages } from './account-pages.ts'

test('a server of the person’s own hears who is signed in, and offers the accounts once it is their home', () => {
  const [own, others] = ['https://den.example', 'https://office.example']
  const page = {} as Sender
  const asked = ({ shown, at = shown, home }: { shown?: string; at?: string; home?: string }) => {
    const pages = createAccountPages({
      pages: {
        homePage: () => false,
        cloudPageAsking: () => undefined,
        ownCloudPage: () => undefined,
        activePageOrigin: () => at,
      },
      place: () => (shown ? ({ origin: shown } as RemoteEntry) : undefined),
      ownHome: { origin: () => home, owns: ({ origin }) => origin === own },
    })
    return [pages.mayKnow(page), pages.isPlacePage(page)]
  }

  assert.deepEqual(asked({ shown: own }), [true, false])
  assert.deepEqual(asked({ shown: own, home: own }), [true, true])
  assert.deepEqual(asked({ shown: others, home: own }), [false, false])
  // A frame within the page.
  assert.deepEqual(asked({ shown: own, home: own, at: others }), [false, false])
  assert.deepEqual(asked({}), [false, false])
})
