import { group, operation, toggle } from '../shared/controls.js'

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
    'Language',
    'Menus, dialogs and notifications speak it. These pages know English alone.',
    operation('Use', ({ language }) => fwb.desktopLanguage.set(language), {
      language: {
        label: 'Language of the desktop',
        value: fwb.desktopLanguage.choice() ?? '',
        options: { '': 'The system’s', ...Object.fromEntries(LANGUAGES.map((code) => [code, ownName(code)])) },
      },
    }),
  ),
  group(
    'Window',
    'Light and dark follow the system.',
    // On Linux the frame is the window manager's.
    !navigator.userAgent.includes('Linux') &&
      toggle('The app draws its own window frame', {
        read: async () => (await fwb.windowFrame.state()).on,
        change: async (on) => (await fwb.windowFrame.set(on)).on,
      }),
    operation('Maximise or restore', () => fwb.windowControls.toggleMaximize()),
    operation('Minimise', () => fwb.windowControls.minimize()),
  ),
]
