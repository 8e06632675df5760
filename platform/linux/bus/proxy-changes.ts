import type { Bus, Peer } from './bus.ts'

/** Where the desktop keeps what the person sets. */
const settings: Peer = { service: 'ca.desrt.dconf', path: '', face: 'ca.desrt.dconf.Writer' }
const ours = '/system/proxy/'
/** KDE tells its programs so when they are to read their settings of the network anew. */
const ofKde: Peer = { service: '', path: '/KIO/Scheduler', face: 'org.kde.KIO.Scheduler' }
/** Milliseconds. The desktop saves each letter of a proxy's name as it is typed. */
const pause = 1000

/** Tells that the person has set another proxy for their desktop, or switched it on or off. */
export function hearProxyChanges({ bus, changed }: { bus: Pick<Bus, 'hear'>; changed: () => unknown }) {
  let soon: NodeJS.Timeout | undefined
  const tellSoon = () => {
    clearTimeout(soon)
    soon = setTimeout(changed, pause).unref()
  }
  bus.hear(ofKde, 'reparseSlaveConfiguration', tellSoon)
  bus.hear(settings, 'Notify', ([at]) => {
    const place = String(at)
    if (place.startsWith(ours) || ours.startsWith(place)) tellSoon()
  })
}
