import { choice, fact, group, toggle } from '../shared/controls.js'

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

export default ({ fwb }) => [
  group(
    undefined,
    undefined,
    fact('Light or dark', 'As your computer has it'),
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
  fwb.openAtLogin &&
    group(
      'Start',
      undefined,
      toggle('Open when this computer starts', {
        about: 'Bots can then work at set times without you.',
        read: async () => (await fwb.openAtLogin.state()).on,
        change: async (on) => (await fwb.openAtLogin.set(on)).on,
      }),
    ),
]
