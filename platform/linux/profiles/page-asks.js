// Runs in each page's own world before its scripts, and asks the app where the engine would only refuse. A page that
// gets round it gains nothing: the engine's own gates are closed until the app said yes.
;(binding) => {
  const tell = globalThis[binding]
  if (!tell) return
  delete globalThis[binding]
  const { stringify } = JSON

  // Where a page stands is the app's to say. One that went on moving would keep the whole engine busy.
  for (const name of ['moveTo', 'moveBy', 'resizeTo', 'resizeBy']) globalThis[name] = () => {}

  const waiting = new Map()
  let last = 0

  // The app calls it: a page can have things of its own by all names that it knows, such as `navigation`.
  Object.defineProperty(globalThis, `${binding}Answer`, {
    value(id, answer) {
      waiting.get(id)?.(answer)
      waiting.delete(id)
    },
  })

  const ask = (what, facts) =>
    new Promise((done) => {
      last += 1
      waiting.set(last, done)
      tell(stringify({ id: last, what, ...facts }))
    })

  /** Puts an operation that asks in the place of the engine's. */
  const replace = (owner, name, make) => {
    const native = owner?.prototype[name]
    if (!native) return
    const operation = { [name]: make(native) }[name]
    Object.defineProperty(owner.prototype, name, {
      value: operation,
      writable: true,
      enumerable: true,
      configurable: true,
    })
  }
  const refusal = () => new DOMException('Permission denied', 'NotAllowedError')
  /** Lets the engine do it once the app said yes. */
  const first = (what, facts) => (native) =>
    async function (...args) {
      if (!(await ask(what, facts?.(...args)))) throw refusal()
      return native.apply(this, args)
    }

  const media = (wanted) => ({ audio: !!wanted?.audio, video: !!wanted?.video })
  replace(globalThis.MediaDevices, 'getUserMedia', first('media', media))
  for (const name of ['getUserMedia', 'webkitGetUserMedia'])
    replace(
      Navigator,
      name,
      () => (wanted, done, fail) => void navigator.mediaDevices.getUserMedia(wanted).then(done, fail),
    )
  replace(globalThis.Clipboard, 'read', first('clipboard-read'))
  replace(globalThis.Clipboard, 'readText', first('clipboard-read'))
  replace(globalThis.Clipboard, 'write', first('clipboard-sanitized-write'))
  replace(globalThis.Clipboard, 'writeText', first('clipboard-sanitized-write'))
  replace(globalThis.Keyboard, 'lock', first('keyboardLock'))
  // The screen would never lock. For a film in sight the engine keeps it on by itself.
  replace(globalThis.WakeLock, 'request', first('screen-wake-lock'))
  replace(
    globalThis.Permissions,
    'query',
    (native) =>
      async function (wanted) {
        const allowed = await ask('check', { name: `${wanted?.name}` })
        const status = await native.call(this, wanted)
        return allowed ? status : Object.defineProperty(status, 'state', { value: 'denied' })
      },
  )
  replace(Element, 'requestPointerLock', first('pointerLock'))
  for (const name of ['requestFullscreen', 'webkitRequestFullscreen', 'webkitRequestFullScreen'])
    replace(Element, name, first('fullscreen'))
  if (globalThis.Notification) {
    const native = Notification.requestPermission
    Notification.requestPermission = async function requestPermission(done) {
      const answer = (await ask('notifications')) ? await native.call(Notification) : 'denied'
      done?.(answer)
      return answer
    }
  }

  const Peer = globalThis.RTCPeerConnection
  const notReadable = () => new DOMException('Could not start video source', 'NotReadableError')
  /** The screen comes from a page of the app's own: this session's engine hands it to nobody. */
  replace(globalThis.MediaDevices, 'getDisplayMedia', () => async (wanted) => {
    const offer = await ask('capture', media({ video: true, ...wanted }))
    if (!offer) throw refusal()
    // Without any network, no picture gets here, not even on this computer.
    if (!offer.includes('a=candidate')) throw notReadable()
    const peer = new Peer()
    const stream = new MediaStream()
    const arrived = new Promise((done) => {
      peer.ontrack = ({ track }) => {
        const stop = track.stop.bind(track)
        track.stop = () => {
          stop()
          if (stream.getTracks().every(({ readyState }) => readyState === 'ended')) peer.close()
        }
        stream.addTrack(track)
        track.onunmute = done
      }
    })
    await peer.setRemoteDescription({ type: 'offer', sdp: offer })
    await peer.setLocalDescription()
    while (peer.iceGatheringState !== 'complete')
      await new Promise((done) => {
        peer.onicegatheringstatechange = done
      })
    if (!(await ask('capture-answer', { sdp: peer.localDescription.sdp }))) throw notReadable()
    await arrived
    return stream
  })
}
