import { group, operation, toggle } from '../shared/controls.js'

export default ({ fwb }) => [
  group(
    'Usage data',
    undefined,
    toggle('Share how the app is used', {
      read: () => fwb.desktopAnalytics.enabled(),
      change: (on) => fwb.desktopAnalytics.set(on),
    }),
    operation('Under which id?', () => fwb.desktopAnalytics.id()),
  ),
]
