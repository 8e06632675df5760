// Tells of the chords that a page had and whether it used them itself, and keeps the engine's own shortcuts from
// running. Runs out of the page's reach in every frame: `chordsOf` and `tell` are given. Plain typing costs next to
// nothing.
addEventListener(
  'keydown',
  (event) => {
    if (!isChord(event) || !event.isTrusted) return
    whenHandled(event, () => {
      const used = event.defaultPrevented
      if (!used && !isEditing(event)) event.preventDefault()
      if (!event.repeat || /^[-+=]$/.test(event.key)) tell({ chords: chordsOf(event), used })
    })
  },
  true,
)

/** A form has its fields in place of what it can do by their names. */
const listen = EventTarget.prototype.addEventListener

const isChord = ({ key, ctrlKey, altKey, metaKey, shiftKey }) =>
  ((ctrlKey || altKey || metaKey) && !['Control', 'Alt', 'Shift', 'Meta'].includes(key)) ||
  (/^F\d+$/.test(key) && !(shiftKey && key === 'F10')) ||
  key.startsWith('Browser') ||
  (shiftKey && key === 'Escape')

/** What the engine does in texts by itself; the app's menu only shows these keys. */
function isEditing({ key: typed, keyCode, ctrlKey, altKey, shiftKey, target }) {
  if (!ctrlKey || altKey) return false
  // On a layout without Latin letters, the engine goes by the place of the key.
  const key = /^[^ -~]$/.test(typed) ? String.fromCharCode(keyCode) : typed
  if (/^(arrow.*|home|end|insert|delete|backspace|enter| )$/i.test(key)) return true
  if (target.isContentEditable && /^[biu]$/i.test(key) && !shiftKey) return true
  return shiftKey ? /^[vzu]$/i.test(key) : /^[acvxyz]$/i.test(key)
}

/**
 * Runs once every listener of the page has had the key, also when one of them stops it on its way: the last thing that
 * can still refuse the engine's own action. A stopped event still reaches the other listeners where it was stopped.
 */
function whenHandled(event, run) {
  const path = event.composedPath()
  const over = new AbortController()
  const last = ({ currentTarget, eventPhase }) => {
    const end = currentTarget === path.at(-1) && eventPhase !== Event.CAPTURING_PHASE
    if (over.signal.aborted || !(end || event.cancelBubble)) return
    over.abort()
    run()
  }
  for (const node of path) {
    for (const capture of [true, false]) listen.call(node, 'keydown', last, { capture, signal: over.signal })
  }
  setTimeout(() => {
    if (over.signal.aborted) return
    over.abort()
    run()
  })
}
