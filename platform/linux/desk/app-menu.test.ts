import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { MenuItem } from '../../desk.ts'
import type { Page } from '../../pages.ts'
import type { AppWindow } from '../../windows.ts'
import { createAppMenu } from './app-menu.ts'

test('keys reach the menu’s items, shown or not, and F10 opens it', () => {
  const done: string[] = []
  const page = {} as Page
  const menu = createAppMenu({
    windows: { holding: (asked) => (asked === page ? ({} as AppWindow) : undefined) },
    menus: {
      open: async (rows) => void done.push(`menu of ${rows.length}`),
      warm() {},
      isOpen: () => false,
      closed: async () => {},
    },
    choose: ({ role, label }) => void done.push(role ?? label ?? ''),
  })
  const items: MenuItem[] = [
    {
      label: 'File',
      items: [
        { label: 'Settings', accelerator: 'CmdOrCtrl+,', visible: false },
        { label: 'Second', accelerator: 'Ctrl+,' },
        { label: 'Off', accelerator: 'Ctrl+K', enabled: false },
      ],
    },
    { label: 'Edit', items: [{ role: 'copy' }, { role: 'zoomIn' }, { role: 'zoomIn', accelerator: 'Ctrl+=' }] },
  ]
  menu.press(page, ['f10'])
  menu.set(items)
  for (const chord of ['ctrl+,', 'ctrl+k', 'ctrl+c', 'ctrl++', 'ctrl+=', 'f10', 'ctrl+q']) menu.press(page, [chord])
  menu.press({} as Page, ['ctrl+,'])
  assert.deepEqual(done, ['Settings', 'zoomIn', 'zoomIn', 'menu of 2'])

  menu.set([{ label: 'New', accelerator: 'Ctrl+K' }])
  menu.press(page, ['ctrl+,'])
  menu.press(page, ['ctrl+k'])
  assert.deepEqual(done.slice(4), ['New'])
})
