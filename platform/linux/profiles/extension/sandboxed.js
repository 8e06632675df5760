// What a sandboxed frame asks for is held, but a peer connection asks for nothing: its packets reach anybody. The engine
// runs this before any script of the frame, also in a process that the app doesn't listen to yet.
if (origin === 'null' && self !== top) {
  delete self.RTCPeerConnection
  delete self.webkitRTCPeerConnection
}
