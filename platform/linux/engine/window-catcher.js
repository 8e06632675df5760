// @ts-check
import { parentPort, workerData } from 'node:worker_threads'
import x11 from 'x11'

// A thread of its own, since the main one can be busy for longer than the 40 ms after which the engine shows a window
// that it made. Taken before that, no window manager ever hears of it. Plain JavaScript: a thread has no compile cache.

/** The engine's process, written by the main thread. @type {Int32Array} */
const engine = workerData

const connection = x11.createClient({ display: process.env.DISPLAY ?? '', shm: false }, (failed, setup) => {
  if (failed) return // The thread ends then, and the main one begins it anew.
  const { client: X, screen } = setup
  const [{ root }] = screen
  const { SubstructureNotify, PropertyChange } = x11.eventMask

  // Never shown itself. A page runs and draws in there all the same, and the engine can't give it the keyboard, which
  // it tries with each new page where there is no window manager. It lies below every screen: the engine shows the lists and
  // pickers of a page by itself, right where that is.
  const parking = X.AllocID()
  X.CreateWindow(parking, root, 0, 20_000, 1, 1, 0, 0, 0, 0, { overrideRedirect: true })

  X.InternAtom(false, '_NET_WM_PID', (_, processNote) => {
    X.require('res', (_, /** @type {any} */ resources) => {
      /** Those that haven't named their process yet. @type {Set<number>} */
      const unnamed = new Set()
      X.on('event', ({ name, wid, parent, overrideRedirect, atom }) => {
        if (name === 'CreateNotify' && !overrideRedirect) consider(wid)
        if (name === 'PropertyNotify' && atom === processNote) readNote(wid)
        if (name === 'DestroyNotify') for (const windows of [unnamed, taken]) windows.delete(wid)
        // A window manager that was a moment quicker lets go of it by putting it back on the screen.
        if (name === 'ReparentNotify' && parent === root && taken.has(wid)) X.ReparentWindow(wid, parking, 0, 0)
      })
      X.ChangeWindowAttributes(root, { eventMask: SubstructureNotify })
      X.GetInputFocus(() => parentPort?.postMessage({ parking }))

      // Asked each time: the server gives the numbers of a program that ended to the next one.
      /** @param {number} window */
      function consider(window) {
        if (!resources) return awaitNote(window)
        const specs = [{ client: window, mask: resources.ClientIdMask.LocalClientPID }]
        resources.QueryClientIds(specs, (/** @type {unknown} */ _, /** @type {{ value: number[] }[]} */ ids) => {
          const owner = ids?.[0]?.value[0]
          // The server knows no process of a client in a container, but its windows may name it.
          if (!owner || owner === engine[0]) awaitNote(window)
          return true
        })
      }

      /** @param {number} window */
      function awaitNote(window) {
        unnamed.add(window)
        X.ChangeWindowAttributes(window, { eventMask: PropertyChange })
        readNote(window)
      }

      /** @param {number} window */
      function readNote(window) {
        X.GetProperty(0, window, processNote, 0, 0, 1, (_, note) => {
          if (!note?.data.length || !unnamed.delete(window)) return true
          X.ChangeWindowAttributes(window, { eventMask: 0 })
          if (note.data.readUInt32LE() === engine[0]) take(window)
          return true
        })
      }
    })
  })

  /** Those that were taken. @type {Set<number>} */
  const taken = new Set()
  let languageNote = 0
  X.InternAtom(false, 'WM_LOCALE_NAME', (_, atom) => {
    languageNote = atom
  })

  /** @param {number} window */
  function take(window) {
    X.GetProperty(0, window, languageNote, 0, 0, 1, (_, language) => {
      // The engine has its dialog for printing from the desktop's toolkit, which notes a language before the process. It
      // shows a window at once: taken here, that would never get to the window manager.
      if (language?.data.length) {
        parentPort?.postMessage({ dialog: window })
        return true
      }
      taken.add(window)
      X.ChangeWindowAttributes(window, { overrideRedirect: true })
      X.ReparentWindow(window, parking, 0, 0)
      return true
    })
  }
})
// Other programs' windows can go at any moment, and a screen that lets nobody in says so here.
connection.on('error', () => {})
