// What a sandboxed frame asks for is held, but a peer connection asks for nothing: its packets reach anybody. The engine
// runs this before any script of the frame, also in a process that the app doesn't listen to yet.
if (origin === 'null' && self !== top) {
  delete self.RTCPeerConnection
  delete self.webkitRTCPeerConnection

  // It doesn't run in what a frame inside this one begins with, where only the script of a "javascript:" address can. So
  // texts become scripts by a policy alone: this document has one that lets all pass, and such a frame has none.
  const pass = (text) => text
  trustedTypes.createPolicy('default', { createHTML: pass, createScript: pass, createScriptURL: pass })
  const rule = document.createElement('meta')
  rule.httpEquiv = 'Content-Security-Policy'
  rule.content = "require-trusted-types-for 'script'"
  // It counts only in a head, and goes on counting without it.
  const head = document.createElement('head')
  head.append(rule)
  document.documentElement.prepend(head)
  head.remove()
}
