import { join } from 'node:path'
import type { NativeText } from '../../ground/words/native-text.ts'
import { asText, languageAttributes, pageAddress } from './page-markup.ts'

/** Where the log link leads. No page may open a file, so the window opens the logs folder in answer to this address. */
export const SERVER_LOG_LINK = 'about:blank#server-log'

interface Words {
  readonly t: NativeText
  readonly lang: string
}

/** What the window shows while this computer's server isn't there. */
export function buildErrorPage(
  {
    diskFull = false,
    allPortsOccupied,
    logDir,
    keepTrying = false,
  }: {
    /** So full that the server can't even note that it runs. */
    diskFull?: boolean
    /** Every port was held by another program's server. */
    allPortsOccupied: boolean
    logDir: string
    /** The server will be tried again without the person. */
    keepTrying?: boolean
  },
  { t, lang }: Words,
): string {
  const failed = `native.dialog.serverFailed.${allPortsOccupied ? 'portsTaken' : 'slow'}`
  const reason = t(diskFull ? 'native.boot.diskFull' : failed)
  const [before = '', ...after] = t('native.dialog.serverFailed.keepsHappening').split('{log}')
  const log = `<a href="${SERVER_LOG_LINK}" target="_blank" rel="noopener" dir="ltr">${asReferences(join(logDir, 'server.log'))}</a>`
  const title = asText(t('native.dialog.serverFailed.title'))
  const more = keepTrying ? `\n    <p>${asText(t('native.dialog.serverFailed.keepTrying'))}</p>` : ''
  return pageAddress(`<!doctype html>
<html ${languageAttributes(lang)}>
  <head>${head('Marlzelk')}
    <style>${common}
      body { color: #fcfcfc; font-size: 15px; }
      main { max-width: 360px; }
      .face { font: 40px/1.2 "Apple Color Emoji", "Segoe UI Emoji", "Noto Color Emoji", sans-serif; }
      h2 { margin: 16px 0 10px; font-size: 20px; }
      p { color: #fcfcfc99; }
      p + p { margin-top: 12px; }
      a { color: #fcfcfc; text-decoration-color: #fcfcfc66; text-underline-offset: 3px; }
    </style>
  </head>
  <body><main>
    <div class="face" aria-hidden="true">🐭</div>
    <h2>${title}</h2>
    <p>${asReferences(reason)} ${asText(before)}${log}${asText(after.join('{log}'))}</p>${more}
  </main></body>
</html>`)
}

/** What the viewer of another desktop shows when that can't be reached. */
export function desktopViewerErrorPage(message: string, retryUrl: string, { t, lang }: Words): string {
  return pageAddress(`<!doctype html>
<html ${languageAttributes(lang)}>
  <head>${head(asText(t('native.viewer.title')))}
    <style>${common}
      body { color: #f5f5f5; font-size: 14px; }
      main { max-width: 420px; }
      h1 { margin-bottom: 8px; font-size: 18px; }
      p { color: #a1a1aa; }
      a {
        display: inline-block; margin-top: 20px; padding: 8px 16px; border-radius: 8px;
        background: #fff; color: #18181b; font-weight: 500; text-decoration: none;
      }
      a:hover { background: #e4e4e7; }
    </style>
  </head>
  <body><main>
    <h1>${asText(t('native.viewer.heading'))}</h1>
    <p>${asText(message)}</p>
    <a href="${asText(retryUrl)}" target="_blank" rel="noreferrer">${asText(t('native.viewer.open'))}</a>
  </main></body>
</html>`)
}

/** Texts that hold apostrophes and come from elsewhere, such as paths. */
const asReferences = (value: string) => value.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`)

const head = (title: string) => `
    <meta charset="utf-8">
    <meta name="color-scheme" content="dark">
    <meta name="viewport" content="width=device-width">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
    <title>${title}</title>`

const common = `
      * { box-sizing: border-box; margin: 0; }
      body {
        display: grid; place-items: center; min-height: 100vh; padding: 24px;
        background: #121212; font-family: system-ui, sans-serif; line-height: 1.5;
      }
      main { width: 100%; text-align: center; overflow-wrap: anywhere; }
      h1, h2, p { text-wrap: balance; }
      h1, h2 { font-weight: 600; line-height: 1.3; }
      :focus-visible { outline: 2px solid #7da2f0; outline-offset: 3px; }`
