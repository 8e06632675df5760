import type { Clipboard } from '../../desk.ts'
import type { Display } from './display.ts'
import { createSelectionOwner, type SelectionOwner } from './selection-owner.ts'
import { readSelection } from './selection-reader.ts'

export interface LinuxClipboard extends Clipboard {
  /** Lets what was copied outlive the app. Call it before the display is closed. */
  handOver: SelectionOwner['handOver']
}

export function createClipboard({ display }: { display: Display }): LinuxClipboard {
  const { X, atoms, ask } = display
  const owner = createSelectionOwner({ display, selection: atoms.CLIPBOARD })
  const texts = [atoms.UTF8_STRING, atoms['text/plain;charset=utf-8'], atoms['text/plain']]

  return {
    async formats() {
      const targets = (await read(atoms.TARGETS)) ?? Buffer.alloc(0)
      const ids = Array.from({ length: targets.length / 4 }, (_, at) => targets.readUInt32LE(at * 4))
      const names = await Promise.all(ids.map((id) => ask<string>((done) => X.GetAtomName(id, done)).catch(() => '')))
      const isText = (name: string) => name === 'UTF8_STRING' || name === 'STRING' || name.startsWith('text/plain')
      return [...new Set(names.map((name) => (isText(name) ? 'text/plain' : name)))].filter((name) =>
        name.includes('/'),
      )
    },
    async readText() {
      const text = await read(atoms.UTF8_STRING)
      return text ? text.toString() : ((await read(X.atoms.STRING))?.toString('latin1') ?? '')
    },
    writeText: (text) => owner.offer([{ targets: texts, bytes: Buffer.from(text) }]),
    writePicture: (picture) => owner.offer([{ targets: [atoms['image/png']], bytes: Buffer.from(picture.png()) }]),
    handOver: owner.handOver,
  }

  function read(target: number) {
    return readSelection(display, atoms.CLIPBOARD, target)
  }
}
