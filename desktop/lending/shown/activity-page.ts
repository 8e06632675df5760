import { asText, languageAttributes } from '../../app/main-window/page-markup.ts'
import type { NativeText } from '../../ground/words/native-text.ts'
import type { ActivityEntry } from './activity-log.ts'
import { foreignText } from './foreign-text.ts'

const ACTIONS = new Map([
  ['list_files', 'listFiles'],
  ['read_file', 'readFile'],
  ['write_file', 'writeFile'],
  ['edit_file', 'writeFile'],
  ['append_file', 'writeFile'],
  ['delete_file', 'deleteFile'],
  ['run_command', 'runCommand'],
  ['computer_tools', 'screenTools'],
  ['computer_call', 'screen'],
  ['invalid', 'invalid'],
  ['internet', 'website'],
  ['chrome', 'chrome'],
])

/** Paths, commands and names come from others, and none of them may act as markup. */
const written = (value: string) => asText(value).replaceAll("'", '&#39;')

/** What was done on this computer, as a page. It runs and loads nothing. */
export function activityPage(
  entries: readonly ActivityEntry[],
  { t, lang }: { readonly t: NativeText; readonly lang: string },
): string {
  const title = written(t('lending.activity.title'))
  const time = new Intl.DateTimeFormat(lang, { dateStyle: 'medium', timeStyle: 'short' })
  const row = ({ at, server, action, detail, ok }: ActivityEntry) => {
    const done = t(`lending.action.${ACTIONS.get(action) ?? 'other'}`)
    const words = ok ? done : `${done} · ${t('lending.activity.refused')}`
    return `<li${ok ? '' : ' class="refused"'}>
      <p class="soft"><time>${written(timeOf(time, at))}</time> <bdi>${written(foreignText(server))}</bdi></p>
      <p class="action">${written(words)}</p>
      ${detail && `<p class="detail" dir="auto">${written(foreignText(detail))}</p>`}
    </li>`
  }
  const list = `<ol>${entries.map(row).join('')}</ol>`
  return `<!doctype html>
<html ${languageAttributes(lang)}>
  <head>
    <meta charset="utf-8">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
    <title>${title}</title>
    <style>${style}</style>
  </head>
  <body>
    <h1>${title}</h1>
    ${entries.length > 0 ? list : `<p class="soft">${written(t('lending.activity.empty'))}</p>`}
  </body>
</html>`
}

/** A time that no calendar has reads as nothing. */
const timeOf = (format: Intl.DateTimeFormat, at: number) =>
  Number.isNaN(new Date(at).getTime()) ? '' : format.format(at)

const style = `
  :root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; background: light-dark(#fcfcfb, #131313); color: light-dark(#1d1d1b, #ecece8); }
  * { box-sizing: border-box; margin: 0; }
  body { padding: 20px 24px; overflow-wrap: anywhere; }
  h1 { margin-bottom: 8px; font-size: 17px; line-height: 1.35; font-weight: 600; }
  ol { padding: 0; list-style: none; }
  li { padding: 10px 0; border-top: 1px solid light-dark(#e2e2dd, #333330); }
  li:first-child { border-top: 0; }
  .soft { color: light-dark(#62625c, #a4a49c); font-size: 13px; }
  time { margin-inline-end: 8px; font-variant-numeric: tabular-nums; }
  .refused .action { color: light-dark(#c4302b, #ff6b61); }
  .detail { font: 13px/1.5 ui-monospace, monospace; white-space: pre-wrap; }
`
