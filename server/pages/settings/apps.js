import { action, entry, group, TRY_LATER, toggle } from '../shared/controls.js'
import { ask } from '../shared/server.js'

const REASONS = {
  unavailable: 'Apps can’t be put among your programs here.',
  taken: 'Something of your own has this name there.',
  'no-desktop': 'There is no Desktop folder here.',
  'not-installed': 'It is no longer among your programs.',
}

export default async ({ fwb }) => {
  const { apps } = await ask('GET /api/local-apps')
  // Launchers of apps that are no more would open nothing.
  await fwb.appInstall.cleanup(apps.map(({ id }) => id))
  return apps.map((app) => rowsOf(app, fwb))
}

function rowsOf({ id, kind, name }, { appInstall, localApps }) {
  const installed = async () => (await appInstall.list()).apps.find((app) => app.id === id)
  const install = async (given) =>
    done(await appInstall.install({ id, name, iconPng: await pictures[kind]?.(), ...given }))
  const programs = toggle('Among your programs', {
    read: async () => Boolean(await installed()),
    change: (on) => (on ? install() : appInstall.uninstall(id).then(done)).then(show),
  })
  const desktop = toggle('On the Desktop', {
    read: async () => Boolean((await installed())?.desktop),
    change: async (on) => {
      if (!on) return done(await appInstall.removeFromDesktop(id))
      const { app } = (await installed())
        ? done(await appInstall.addToDesktop(id))
        : await install({ desktopShortcut: true })
      await show()
      if (!app.desktop) throw new Error(REASONS['no-desktop'])
    },
  })
  /** Each of the two switches can change the other. */
  async function show() {
    const app = await installed()
    programs.querySelector('input').checked = Boolean(app)
    desktop.querySelector('input').checked = Boolean(app?.desktop)
  }

  const all = group(
    name,
    undefined,
    action('In a window of its own', 'Open', () => localApps.openWindow(id)),
    programs,
    desktop,
    entry(
      undefined,
      'Save',
      async (given) => {
        if (!given.name.trim()) throw new Error('It needs a name.')
        await ask(`PATCH /api/local-apps/${id}`, given)
        name = given.name.trim()
        all.querySelector('h3').textContent = all.ariaLabel = name
        if (await installed()) await install()
      },
      { name: { label: 'Name', value: name } },
    ),
  )
  return all
}

function done(answer) {
  if (!answer.ok) throw new Error(REASONS[answer.reason] ?? TRY_LATER)
  if (answer.left) throw new Error('What you changed there yourself is still in its place.')
  return answer
}

/** An app without one gets its name's first letter. */
const pictures = {
  async clock() {
    const canvas = new OffscreenCanvas(256, 256)
    const draw = canvas.getContext('2d')
    const line = (...points) => {
      draw.beginPath()
      for (const [x, y] of points) draw.lineTo(x, y)
      draw.stroke()
    }
    Object.assign(draw, {
      fillStyle: '#28614f',
      strokeStyle: '#ffffff',
      lineWidth: 16,
      lineCap: 'round',
      lineJoin: 'round',
    })
    draw.arc(128, 128, 116, 0, 2 * Math.PI)
    draw.fill()
    line([128, 56], [128, 128], [176, 156])
    return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer())
  },
}
