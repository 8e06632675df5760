import { openDisplay } from '../platform/linux/display/display.ts'
import { createAccessibility } from './accessibility.ts'

interface Probe {
  readonly label: string
  readonly status: 'ok' | 'warn' | 'err'
  readonly message: string
}

/** Looks whether this desktop can be seen and driven. What is only missing is a warning: the app has its own words for it. */
export async function examine(): Promise<{ ok: boolean; probes: Probe[] }> {
  const [screen, accessibility] = await Promise.all([screenProbes(), accessibilityProbe()])
  const probes = [...screen, accessibility]
  return { ok: probes.every(({ status }) => status !== 'err'), probes }
}

async function screenProbes(): Promise<Probe[]> {
  const label = 'display server'
  try {
    const display = await openDisplay({ log() {} })
    const hands = await display.extension('xtest')
    display.close()
    return [
      { label, status: 'ok', message: `X11 ${process.env.DISPLAY}` },
      hands
        ? { label: 'X11 connection', status: 'ok', message: 'Input can be sent' }
        : { label: 'X11 connection', status: 'err', message: 'The display takes no input from programs' },
    ]
  } catch (error) {
    return [{ label, status: 'warn', message: (error as Error).message }]
  }
}

async function accessibilityProbe(): Promise<Probe> {
  const label = 'AT-SPI'
  const accessibility = createAccessibility({ log() {} })
  try {
    const programs = await accessibility.programs()
    return { label, status: 'ok', message: `${programs.length} programs` }
  } catch (error) {
    return { label, status: 'warn', message: (error as Error).message }
  } finally {
    await accessibility.close()
  }
}
