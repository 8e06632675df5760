import assert from 'node:assert/strict'
import { globSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { LOCALES_DIR } from './language-packs.ts'

type Pack = Readonly<Record<string, string>>
const pack = (code: string): Pack => JSON.parse(readFileSync(join(LOCALES_DIR, `${code}.json`), 'utf8'))
const english = pack('en')

/** Keys as the code writes them; one that ends with a dot is completed as the app runs. */
function usedKeys(): string[] {
  const root = join(import.meta.dirname, '../..')
  const files = globSync('**/*.ts', { cwd: root }).filter((file) => !file.endsWith('.test.ts'))
  const texts = files.map((file) => readFileSync(join(root, file), 'utf8'))
  const keys = texts.flatMap((text) => [...text.matchAll(/['"`](native\.[\w.]+)/g)].map(([, key]) => key as string))
  return [...new Set(keys)].sort()
}

test('every text that the code asks for is there in English and in Portuguese', () => {
  const missing = (texts: Pack) => {
    const keys = Object.keys(texts)
    return usedKeys().filter((used) => !keys.some((key) => (used.endsWith('.') ? key.startsWith(used) : key === used)))
  }
  assert.deepEqual(missing(english), [], 'in src/locales/en.json')
  assert.deepEqual(missing(pack('pt-br')), [], 'in src/locales/pt-br.json')
})

test('no language has a text that English lacks, or other parameters than English', () => {
  const parameters = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort().join()
  for (const file of readdirSync(LOCALES_DIR)) {
    const code = file.replace('.json', '')
    const wrong = Object.entries(pack(code)).filter(
      ([key, text]) => !(key in english) || parameters(text) !== parameters(english[key]),
    )
    assert.deepEqual(wrong, [], code)
  }
})
