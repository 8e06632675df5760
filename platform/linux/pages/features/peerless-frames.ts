import type { Feature } from '../feature.ts'

/**
 * Takes peer connections from sandboxed frames, whose packets reach anybody. The app's extension does so sooner and for
 * good; this is for computers that have rules for extensions.
 */
export const peerlessFrames = (): Feature => ({
  operations: {},
  prepare: (session) =>
    void session.send('Page.addScriptToEvaluateOnNewDocument', { source: withoutPeers, runImmediately: true }),
})

const withoutPeers = /* js */ `
if (origin === 'null' && self !== top) {
  delete self.RTCPeerConnection
  delete self.webkitRTCPeerConnection
}`
