// @ts-check
import { parentPort, workerData } from 'node:worker_threads'
import x11 from 'x11'

// A thread of its own, since the main one can be busy for longer than the 40 ms after which the engine shows a window
// that it made. Taken before that, no window manager ever hears of it. Plain JavaScript: a thread has no compile cache.

/** The engine's process, written by the main thread. @type {Int32Array} */
const engine = workerData

x11.createClient({ display: process.env.DISPLAY ?? '', shm: false }, (failed, setup) => {
  if (failed) return // The main thread can't open the screen either, and says so.
  const { client: X, screen } = setup
  const [{ root }] = screen
  const { SubstructureNotify, PropertyChange } = x11.eventMask
  X.on('error', () => {}) // Other programs' windows can go at any moment.

  // Never shown itself. A page runs and draws in there all the same, and the engine can't give it the keyboard, which
  // it tries with each new page where there is no window manager.
  const parking = X.AllocID()
  X.CreateWindow(parking, root, -10, -10, 1, 1, 0, 0, 0, 0, { overrideRedirect: true })

  X.InternAtom(false, '_NET_WM_PID', (_, processNote) => {
    X.require('res', (_, /** @type {any} */ resources) => {
      X.on('event', ({ name, wid, overrideRedirect, atom }) => {
        if (name === 'CreateNotify' && !overrideRedirect) consider(wid)
        if (name === 'PropertyNotify' && atom === processNote) readNote(wid)
      })
      X.ChangeWindowAttributes(root, { eventMask: SubstructureNotify })
      X.GetInputFocus(() => parentPort?.postMessage(parking))

      // Asked each time: the server gives the numbers of a program that ended to the next one.
      /** @param {number} window */
      function consider(window) {
        if (!resources) return askForNote(window)
        const specs = [{ client: window, mask: resources.ClientIdMask.LocalClientPID }]
        resources.QueryClientIds(specs, (/** @type {unknown} */ _, /** @type {{ value: number[] }[]} */ ids) => {
          const owner = ids?.[0]?.value[0]
          if (owner) takeFrom(owner, window)
          else askForNote(window)
          return true
        })
      }

      // The server knows no process of a client in a container, but its windows may name it.
      /** @param {number} window */
      function askForNote(window) {
        X.ChangeWindowAttributes(window, { eventMask: PropertyChange })
        readNote(window)
      }

      /** @param {number} window */
      function readNote(window) {
        X.GetProperty(0, window, processNote, 0, 0, 1, (_, note) => {
          if (note?.data.length) takeFrom(note.data.readUInt32LE(), window)
          return true
        })
      }
    })
  })

  /** @param {number} owner @param {number} window */
  function takeFrom(owner, window) {
    if (owner !== engine[0]) return
    X.ChangeWindowAttributes(window, { overrideRedirect: true })
    X.ReparentWindow(window, parking, 0, 0)
  }
})
