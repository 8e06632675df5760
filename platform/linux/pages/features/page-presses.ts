/**
 * For scripts in our own world: `onPress` tells of what the person presses in the page, five times a second at most. The
 * keys that close a dialog or open the app's menu are no wish of theirs there, nor is a right click: the app's menu can be
 * their only way off the page.
 */
export const pagePresses = /* js */ `
const onPress = (run) => {
  const leaving = ['Escape', 'Alt', 'F10', 'Control', 'Shift', 'Meta']
  let last = -200
  for (const kind of ['keydown', 'pointerdown'])
    addEventListener(kind, ({ isTrusted, key, button }) => {
      const now = performance.now()
      if (!isTrusted || leaving.includes(key) || button === 2 || now - last < 200) return
      last = now
      run()
    }, true)
}`
