import { choice, fact, group, live, toggle, toldHere } from '../shared/controls.js'

const LANGUAGES = [
  'de',
  'en',
  'es',
  'fa',
  'fr',
  'hi',
  'id',
  'it',
  'ja',
  'ko',
  'pl',
  'pt-BR',
  'ru',
  'th',
  'tr',
  'uk',
  'vi',
  'zh',
  'zh-TW',
]
const ownName = (language) => new Intl.DisplayNames(language, { type: 'language' }).of(language)

export default async ({ fwb }) => [
  group(
    undefined,
    undefined,
    choice('Language', {
      about: 'Menus and questions speak it. These pages speak English.',
      value: fwb.desktopLanguage.choice() ?? '',
      options: { '': 'As your computer has it', ...Object.fromEntries(LANGUAGES.map((code) => [code, ownName(code)])) },
      change: (language) => fwb.desktopLanguage.set(language),
    }),
    // On Linux the frame is the window manager's.
    !navigator.userAgent.includes('Linux') &&
      toggle('The app draws its own window frame', {
        read: async () => (await fwb.windowFrame.state()).on,
        change: async (on) => (await fwb.windowFrame.set(on)).on,
      }),
  ),
  // A copy that isn't installed can't be started so.
  (await fwb.openAtLogin?.state())?.available && start(fwb),
]

/** Also what is lent, or at home here all day, starts the app: unseen, and whatever the person has chosen. */
function start({ openAtLogin, alwaysOnHome }) {
  const isStarted = async ({ on }) => !on && (await alwaysOnHome?.state())?.openAtLogin === true
  const byItself = toldHere(async () => isStarted(await openAtLogin.state()))
  return group(
    'Start',
    undefined,
    toggle('Open when this computer starts', {
      about: 'Bots can then work at set times without you.',
      read: async () => (await openAtLogin.state()).on,
      async change(wish) {
        const state = await openAtLogin.set(wish)
        byItself.tell(await isStarted(state))
        return state.on
      },
    }),
    live(
      byItself,
      (yes) => yes,
      (yes) => [
        yes &&
          fact(
            'It starts all the same',
            'Unseen',
            'You lend this computer to bots that live elsewhere, until you pause that.',
          ),
      ],
    ),
  )
}
