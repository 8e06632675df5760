import { action, toggle } from '../shared/controls.js'
import { h, own } from '../shared/elements.js'

/** A phone's row, and below it what it may do, once the person wants to change that. `source` tells how the phone link stands. */
export function knownPhones(companion, source) {
  /** Those whose rows are open. News close none. */
  const open = new Set()

  function grants({ id, name }) {
    const find = ({ devices = [] }) => devices.find((device) => device.id === id) ?? {}
    const may = (what, about, isSo, set) =>
      toggle([own(name), ` may ${what}`], {
        about,
        read: async () => isSo(find(await companion.state())),
        async change(on) {
          const state = await set(on)
          source.tell(state)
          return isSo(find(state))
        },
        onState: (run) => source.onState((state) => run(isSo(find(state)))),
      })
    return [
      may(
        'come from anywhere',
        'Otherwise only at home, and over Tailscale.',
        ({ routes }) => routes !== 'local',
        (on) => companion.routes(id, on ? 'any' : 'local'),
      ),
      may(
        'see other desktops',
        'Those that “Desktops” opens above a chat.',
        ({ cloudDesktop }) => cloudDesktop !== false,
        (on) => companion.cloudDesktop(id, on),
      ),
    ]
  }

  /** `isServed`: something answers phones now, and keeps what they may. */
  return (phone, isServed) => {
    const { id, name, about } = phone
    const remove = () =>
      action(['You don’t use ', own(name), ' any more'], 'Remove', async () => source.tell(await companion.revoke(id)))
    const below = h('div', { class: 'below' })
    const show = () => below.replaceChildren(...(open.has(id) ? [...(isServed ? grants(phone) : []), remove()] : []))
    function change() {
      if (!open.delete(id)) open.add(id)
      show()
    }
    show()
    return [action(own(name), 'Change…', change, { about }), below]
  }
}
