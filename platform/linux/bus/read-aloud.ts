import type { Bus } from './bus.ts'

const desktop = { service: 'org.a11y.Bus', path: '/org/a11y/bus' }
const status = { ...desktop, face: 'org.a11y.Status' }
const changes = { ...desktop, face: 'org.freedesktop.DBus.Properties' }

/** Tells whether somebody has pages read out to them. The engine asks the desktop for the same. */
export function watchReadAloud(bus: Pick<Bus, 'property' | 'hear'>): () => boolean {
  let isRead = false
  const look = async () => {
    isRead = (await bus.property(status, 'IsEnabled').catch(() => false)) === true
  }
  bus.hear(changes, 'PropertiesChanged', look)
  void look()
  return () => isRead
}
