import { group, operation } from '../shared/controls.js'

export default ({ fwb }) => [
  group(
    'Folders',
    undefined,
    operation('Choose a folder…', () => fwb.pickFolder()),
    operation('Choose a skill’s folder…', () => fwb.pickSkillFolder()),
    operation('Open folder', ({ path }) => fwb.openFolder(path), { path: 'Path' }),
  ),
  group(
    'Files',
    undefined,
    operation('Where does it lie?', ({ file }) => fwb.getPathForFile(file), { file: { label: 'File', type: 'file' } }),
    operation('Show in folder', ({ path }) => fwb.revealInFolder(path), { path: 'Path' }),
    operation('Save a copy…', ({ path }) => fwb.saveFile(path), { path: 'Path' }),
    operation('Open in the browser', ({ source }) => fwb.openHtmlInBrowser(source, 'page.html'), {
      source: { label: 'HTML', value: '<h1>Hello</h1>' },
    }),
  ),
  group(
    'Links and texts',
    undefined,
    operation('Open', ({ link }) => fwb.openExternal(link), { link: { label: 'Link', value: 'https://example.com' } }),
    operation('Copy', ({ text }) => fwb.copyText(text), { text: { label: 'Text', value: 'Hello' } }),
  ),
]
