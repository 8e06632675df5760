import { fileURLToPath } from 'node:url'
import { beginLinuxShell } from '../platform/linux/begin.ts'

/** One window on one page: the least that an app on this layer can be. Measures its calls when it is asked to. */
const [address = '', folder = ''] = process.argv.slice(2)
const begun = beginLinuxShell({
  facts: { packaged: true, name: 'Bench', version: '1.0.0' },
  folder: () => folder,
  entry: 'bench',
  icon: '',
  windowIcon: fileURLToPath(new URL('../desktop/app/resources/window-icon.png', import.meta.url)),
  command: [],
  args: [],
  log: () => {},
})
await begun.startEngine()
// Loaded while the engine starts, as the app has it.
const { completeShell } = await import('../platform/linux/shell.ts')
const shell = await completeShell(begun)
shell.hub.answer('bench', () => 1)
await shell.life.ready()
const { page } = shell.windows.make({
  title: 'Bench',
  box: { width: 800, height: 600 },
  bridge: {
    script: `shell.expose('bench', { async calls(count) {
      const times = []
      for (let n = 0; n < count; n += 1) {
        const begun = performance.now()
        await shell.call('bench')
        times.push(performance.now() - begun)
      }
      return times
    } })`,
  },
})
page.load(address).catch(console.error)

process.on('message', async () => {
  const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]
  await page.debug.attach()
  const roundTrips: number[] = []
  // In turns, so that both meet the same weather.
  const calls: number[] = []
  for (let turn = 0; turn < 20; turn += 1) {
    for (let n = 0; n < 100; n += 1) {
      const begun = performance.now()
      await page.debug.command('Runtime.evaluate', { expression: '1' })
      roundTrips.push(performance.now() - begun)
    }
    calls.push(...((await page.run('bench.calls(100)')) as number[]))
  }
  process.send?.({ call: median(calls), roundTrip: median(roundTrips) })
})
process.on('SIGTERM', shell.life.quit)
