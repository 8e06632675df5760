import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openDisplay } from './display.ts'
import { relayDrops } from './drops.ts'
import { startScreen } from './test-screen.ts'

test('a drag from another program reaches the page under it, and the page’s answers reach the program', async () => {
  const { display, stop } = await startScreen()
  const other = await openDisplay({ log: assert.fail })
  const { X, root, atoms } = other
  const { XdndEnter, XdndPosition, XdndLeave, XdndDrop, XdndStatus, XdndFinished } = atoms
  const [window, left, right, source] = [display.X.AllocID(), X.AllocID(), X.AllocID(), X.AllocID()]
  display.X.CreateWindow(window, root, 100, 100, 400, 200, 0, 0, 0, 0, {})
  relayDrops(display, window)
  await display.time()
  X.CreateWindow(left, window, 0, 0, 200, 200, 0, 0, 0, 0, {})
  X.CreateWindow(right, window, 200, 0, 100, 200, 0, 0, 0, 0, {})
  X.CreateWindow(source, root, 0, 0, 10, 10, 0, 0, 0, 0, {})
  for (const id of [window, left, right]) X.MapWindow(id)
  const types = [11, 12, 13, 14]
  other.setNumbers(source, atoms.XdndTypeList, X.atoms.ATOM, types)

  let hear: (message: number[]) => void
  for (const id of [left, right, source])
    other.on(id, ({ name, message_type, data }) => {
      if (name === 'ClientMessage') hear([id, message_type, ...data])
    })
  /** Tells the window something, and answers this many messages that follow from it. */
  const tell = (from: number, message: number, rest: number[], count: number) =>
    new Promise<number[][]>((settle) => {
      const heard: number[][] = []
      hear = (told) => {
        if (heard.push(told) === count) settle(heard)
      }
      X.SendClientMessage(window, window, message, 32, [from, ...rest], 0)
    })
  const at = (x: number) => [0, (x << 16) | 150, 7, 9]
  const hello = [5, 11, 12, 13]

  X.SendClientMessage(window, window, XdndEnter, 32, [source, ...hello], 0)
  assert.deepEqual(await tell(source, XdndPosition, at(150), 2), [
    [left, XdndEnter, window, ...hello],
    [left, XdndPosition, window, ...at(150)],
  ])
  const copied = (await display.property(window, atoms.XdndTypeList)) as Buffer
  assert.deepEqual([...copied].filter(Boolean), types)
  assert.deepEqual(await tell(left, XdndStatus, [1, 5, 5, 9], 1), [[source, XdndStatus, window, 3, 0, 0, 9]])
  assert.deepEqual(await tell(source, XdndPosition, at(350), 3), [
    [left, XdndLeave, window, 0, 0, 0, 0],
    [right, XdndEnter, window, ...hello],
    [right, XdndPosition, window, ...at(350)],
  ])
  assert.deepEqual(await tell(source, XdndPosition, at(450), 2), [
    [right, XdndLeave, window, 0, 0, 0, 0],
    [source, XdndStatus, window, 2, 0, 0, 0],
  ])
  await tell(source, XdndPosition, at(150), 2)
  assert.deepEqual(await tell(source, XdndDrop, [0, 8, 0, 0], 1), [[left, XdndDrop, window, 0, 8, 0, 0]])
  assert.deepEqual(await tell(left, XdndFinished, [1, 9, 0, 0], 1), [[source, XdndFinished, window, 1, 9, 0, 0]])
  other.close()
  await stop()
})
