import type { AppWindow } from '../../../platform/windows.ts'

/** Run in the page: is everything there that it lives on? */
const checkPage = `(async () => {
  if (!globalThis.fwb?.getCapabilities) throw new Error('the desktop bridge is unavailable')
  const [capabilities, health, ticket] = await Promise.all([
    fwb.getCapabilities(),
    fetch('/api/health'),
    fetch('/api/auth/stream-ticket', { method: 'POST' }),
  ])
  if (!health.ok) throw new Error('health request failed: ' + health.status + ' ' + health.statusText)
  if (!ticket.ok) throw new Error('desktop mutation capability failed: ' + ticket.status + ' ' + ticket.statusText)
  return { capabilities, health: await health.json(), url: location.href, title: document.title }
})()`

/** For a launch that only proves that the app works: checks the first page, says how it went, and closes. */
export function runSelfCheck(
  window: AppWindow,
  {
    localPage,
    keepOpen,
    hardwareAcceleration,
  }: { localPage: () => string; keepOpen: boolean; hardwareAcceleration: boolean },
) {
  const off = window.page.on('finished', async () => {
    off()
    try {
      const record = (await window.page.run(checkPage)) as { url: string }
      if (record.url !== localPage())
        throw new Error(`unexpected packaged renderer URL: ${record.url} (expected ${localPage()})`)
      console.log(`[smoke] renderer-ready ${JSON.stringify({ ...record, hardwareAcceleration })}`)
    } catch (error) {
      console.error(`[smoke] renderer-failed ${(error as Error).stack ?? error}`)
    }
    if (!keepOpen) window.close()
  })
}
