import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { after, before, describe, test } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import { createNativeWindow, type NativeWindow, type NativeWindowOptions } from './native-window.ts'
import { startScreen, until } from './test-screen.ts'
import { type WindowManager, watchWindowManager } from './window-manager.ts'

for (const manager of [true, false]) {
  describe(manager ? 'windows under a window manager' : 'windows that nobody manages', () => {
    let screen: Awaited<ReturnType<typeof startScreen>>
    let watched: WindowManager
    let make: (options?: Partial<NativeWindowOptions>) => NativeWindow
    const heard: string[] = []

    before(async () => {
      screen = await startScreen({ manager })
      watched = await watchWindowManager({ display: screen.display })
      make = (options = {}) => {
        const box = { x: 200, y: 150, width: 500, height: 300 }
        const window = createNativeWindow({
          display: screen.display,
          manager: watched,
          options: { title: 'Window', box, ...options },
        })
        heard.length = 0
        for (const event of ['show', 'hide', 'minimise', 'maximise', 'restore', 'focus', 'blur'] as const) {
          window.on(event, () => heard.push(event))
        }
        return window
      }
    })
    after(() => screen.stop())

    test('a window stays where it was when it is placed at its own box, hidden and shown again', async () => {
      const window = make()
      window.show()
      await until(window.state, ({ focused }) => focused)
      await until(window.box, ({ x, y }) => x === 200 && y === 150)
      const seen = execFileSync('xdotool', ['getwindowgeometry', String(window.id)]).toString()

      window.place(window.box())
      window.hide()
      await until(() => heard.includes('hide'), Boolean)
      window.show()
      await until(
        () => heard.filter((event) => event === 'focus').length,
        (times) => times === 2,
      )
      await until(window.box, ({ x, y }) => x === 200 && y === 150)
      assert.equal(execFileSync('xdotool', ['getwindowgeometry', String(window.id)]).toString(), seen)
      window.destroy()
    })

    test('a window that comes forward by a click on a note shows once that the person wanted it', async () => {
      const { atoms, onAny, property } = screen.display
      const window = make()
      window.show()
      await until(window.state, ({ focused }) => focused)
      const said: number[] = []
      const parts = [atoms._NET_STARTUP_INFO_BEGIN, atoms._NET_STARTUP_INFO]
      const off = onAny(({ message_type, data }) => void (parts.includes(message_type) && said.push(...data)))
      for (const token of ['note "1"_TIME7', '']) {
        watched.letForward(token)
        window.hide()
        window.show()
        await until(window.state, ({ focused }) => focused)
        assert.equal(String(await property(window.id, atoms._NET_STARTUP_ID)), 'note "1"_TIME7')
      }
      off()
      assert.equal(String.fromCharCode(...said).replaceAll('\0', ''), String.raw`remove: ID="note \"1\"_TIME7"`)
      window.destroy()
    })

    test('a title can be of any length', async () => {
      const window = make()
      window.setTitle(`A page ${'a'.repeat(300_000)}`)
      const title = await screen.display.property(window.id, screen.display.atoms._NET_WM_NAME)
      assert.match(String(title), /^A page a+$/)
      window.destroy()
    })

    test('the normal box survives every state, also those given while hidden', async () => {
      const window = make()
      const normal = { x: 200, y: 150, width: 500, height: 300 }
      window.set('maximised')
      assert.equal(window.state().maximised, true)
      window.show()
      await until(window.box, ({ width }) => width > 1000)
      assert.deepEqual(window.box('normal'), normal)
      window.set('minimised')
      await until(window.state, ({ minimised }) => minimised)
      window.show()
      await until(window.state, ({ minimised, maximised, focused }) => !minimised && maximised && focused)
      window.set('full-screen')
      await until(window.box, ({ width, height }) => width === 1400 && height === 900)
      assert.deepEqual(window.box('normal'), normal)
      window.set('normal')
      await until(
        () => heard.at(-1),
        (last) => last === 'restore',
      )
      await until(window.box, (box) => isDeepStrictEqual(box, normal))
      window.destroy()
    })

    test('a window that is wanted again the moment it is minimised comes back, and the other way round', async () => {
      const [window, next] = [make(), make()]
      window.show()
      await until(window.state, ({ focused }) => focused)
      // Now and then, a window manager says it before it is so.
      const times = 60
      const off = window.on('minimise', () => window.set('normal'))
      for (let time = 1; time <= times; time += 1) {
        window.set('minimised')
        await until(
          () => heard.filter((event) => event === 'restore').length,
          (restored) => restored === time,
        )
      }
      off()
      window.set('minimised')
      await until(window.state, ({ minimised }) => minimised)
      for (let time = 1; time <= 5; time += 1) {
        window.set('normal')
        window.set('minimised')
        next.show()
        await until(next.state, ({ focused }) => focused)
        next.hide()
        await until(next.state, ({ focused }) => !focused)
        await until(window.state, ({ minimised }) => minimised)
      }
      for (const one of [window, next]) one.destroy()
    })

    test('a click leaves the keyboard with the page that has it', async () => {
      const { X } = screen.display
      const [window, other] = [make(), make({ box: { x: 800, y: 150, width: 300, height: 300 } })]
      const page = X.AllocID()
      X.CreateWindow(page, window.id, 0, 0, 500, 300, 0, 0, 0, 0, {})
      X.MapWindow(page)
      let given = 0
      window.on('keyboard', () => {
        given += 1
        X.SetInputFocus(page, 1)
      })
      window.show()
      await until(
        () => given,
        (times) => times > 0,
      )
      const before = given
      for (const x of ['300', '320']) execFileSync('xdotool', ['mousemove', x, '300', 'click', '1'])
      other.show()
      await until(other.state, ({ focused }) => focused)
      assert.equal(given, before)
      for (const each of [window, other]) each.destroy()
    })

    test('a quiet window and one that is never focused leave the keyboard where it is', async () => {
      const first = make()
      first.show()
      await until(first.state, ({ focused }) => focused)
      const quiet = make()
      quiet.show('quiet')
      await until(() => heard.includes('show'), Boolean)
      const shy = make({ neverFocused: true, floating: true, frameless: true, fixedSize: true, offTaskbar: true })
      shy.show()
      shy.focus()
      await until(() => heard.includes('show'), Boolean)
      assert.equal(first.state().focused, true)
      quiet.focus()
      await until(quiet.state, ({ focused }) => focused)
      assert.equal(shy.state().focused, false)
      for (const window of [first, quiet, shy]) window.destroy()
    })
  })
}
