import { group, toggle } from '../shared/controls.js'

export default ({ fwb }) => [
  group(
    undefined,
    undefined,
    toggle('Tell the makers how the app is used', {
      read: () => fwb.desktopAnalytics.enabled(),
      change: (on) => fwb.desktopAnalytics.set(on),
    }),
  ),
]
