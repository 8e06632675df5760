import type { Page } from '../../../platform/pages.ts'

/**
 * Another desktop keeps a key pressed until it hears otherwise. Here it is let go elsewhere when the person changes windows
 * with it, so the page hears that of each key as it loses the keyboard.
 */
export function letGoOfKeys(page: Page) {
  page.on('document-ready', () => void page.run(watching).catch(() => {}))
}

const watching = /* js */ `{
  const held = new Map()
  addEventListener('keydown', (event) => event.isTrusted && held.set(event.code, event), true)
  addEventListener('keyup', ({ code }) => held.delete(code), true)
  addEventListener('blur', ({ target }) => {
    if (target !== window) return
    for (const [code, { target, key, keyCode, location }] of [...held])
      target.dispatchEvent(new KeyboardEvent('keyup', { code, key, keyCode, location, bubbles: true, cancelable: true }))
  })
}`
