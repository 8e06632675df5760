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

test('every text that the code asks for is there in English', () => {
  const keys = Object.keys(english)
  const missing = usedKeys().filter(
    (used) => !keys.some((key) => (used.endsWith('.') ? key.startsWith(used) : key === used)),
  )
  assert.deepEqual(missing, [])
})

test('every language has the texts that English has, with the same parameters', () => {
  const parameters = (text = '') => [...new Set(text.match(/\{\w+\}/g))].sort().join()
  for (const file of readdirSync(LOCALES_DIR)) {
    const texts = pack(file.replace('.json', ''))
    const keys = new Set([...Object.keys(english), ...Object.keys(texts)])
    const wrong = [...keys].filter(
      (key) => !(key in texts && key in english) || parameters(texts[key]) !== parameters(english[key]),
    )
    assert.deepEqual(wrong, [], file)
  }
})
