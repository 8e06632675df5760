import type { Size } from './geometry.ts'
import type { AppWindow } from './windows.ts'

/**
 * Settles once a hidden window's page has taken the size that the window was given. An engine can lose a size that it
 * hears of while the window comes up, and the page then stays cut off: so wait for this before you show one.
 */
export const sized = ({ page }: AppWindow, { width, height }: Size): Promise<unknown> =>
  page.run(`new Promise((done) => {
    const end = Date.now() + 300
    const [width, height] = [${width / page.zoom()}, ${height / page.zoom()}]
    const fits = () => Math.abs(innerWidth - width) < 2 && Math.abs(innerHeight - height) < 2
    const look = () => (fits() || Date.now() > end ? done() : setTimeout(look, 4))
    look()
  })`)
