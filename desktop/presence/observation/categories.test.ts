import assert from 'node:assert/strict'
import { test } from 'node:test'
import { APP_CATEGORIES, categoryForProcess } from './categories.ts'

test('a program is known by its name or path, with or without its maker and its ending', () => {
  assert.deepEqual(
    [...APP_CATEGORIES],
    ['email', 'calendario', 'chat', 'navegador', 'documentos', 'codigo', 'reuniao', 'outro'],
  )
  const programs = {
    email: ['OUTLOOK.EXE', 'olk', 'HxOutlook'],
    calendario: ['Calendar', 'Fantastical'],
    chat: ['Slack', 'WhatsApp.exe', 'rocket.chat'],
    navegador: ['Google Chrome', 'msedge', '"Firefox"'],
    documentos: ['C:\\Program Files\\Office\\WINWORD.EXE', 'Microsoft Excel', 'AcroRd32.exe'],
    codigo: ['Code', 'idea64.exe', 'Windows Terminal', 'iTerm2'],
    reuniao: ['Microsoft Teams', 'ms-teams', 'zoom.us'],
    outro: ['Marlzelk.exe', 'My diary', '', ' ', undefined, 7, 'constructor', `code${' '.repeat(500)}x`],
  }
  for (const [category, names] of Object.entries(programs))
    for (const name of names) assert.equal(categoryForProcess(name), category, String(name))
})
