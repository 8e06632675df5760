import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createMemoryShell } from '../../../platform/memory/shell.ts'
import { createMadeUpClock } from '../../../test/support/made-up-clock.ts'
import { createAskPage } from './ask-page.ts'

const OWN = 'http://127.0.0.1:8799/'
const CHANNEL = 'company-backups:client-state'

test('what goes with a backup comes from the very page that was asked, once, and in time', async () => {
  const { shell, inside, openPage } = createMemoryShell()
  const [page, other] = [await openPage(OWN), await openPage(OWN)]
  const clock = createMadeUpClock()
  const askPage = createAskPage({ hub: shell.hub, page: () => page, clock })
  const { signal } = new AbortController()
  let holds = true
  const ask = () => {
    const answer = askPage(signal, () => holds)
    const [channel, request] = inside(page).received.at(-1) ?? []
    assert.equal(channel, 'company-backups:collect-client-state')
    const { requestId } = Object(request)
    const tell = (more: object, from: Pick<ReturnType<typeof inside>, 'tell'> = inside(page)) =>
      from.tell(CHANNEL, { requestId, ...more })
    return { answer, tell }
  }

  const asked = ask()
  await assert.rejects(
    askPage(signal, () => true),
    { code: 'workspace_busy' },
  )
  const others = { clientState: { 'kiv-drafts': 'somebody else’s' } }
  asked.tell(others, inside(page).addFrame(OWN))
  asked.tell(others, inside(other))
  asked.tell({ ...others, requestId: 'another' })
  asked.tell({ clientState: { 'kiv-drafts': 'own' } })
  assert.deepEqual(await asked.answer, { 'kiv-drafts': 'own' })

  const tooLong = { 'kiv-drafts': '😀'.repeat(600_000) }
  for (const answer of [
    { unavailable: true },
    { clientState: [] },
    { clientState: { a: 1 } },
    { clientState: tooLong },
  ]) {
    const again = ask()
    again.tell(answer)
    await assert.rejects(again.answer, { code: 'workspace_busy' }, Object.keys(answer)[0])
  }
  const late = ask()
  holds = false
  late.tell({ clientState: {} })
  await assert.rejects(late.answer, { code: 'workspace_busy' })
  const silent = assert.rejects(ask().answer, { code: 'workspace_busy' })
  await clock.pass(10_000)
  await silent
  const closed = createAskPage({ hub: shell.hub, page: () => undefined, clock })
  assert.deepEqual(await closed(signal, () => true), {}, 'a closed window keeps no backup back')
})
