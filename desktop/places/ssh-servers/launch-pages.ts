import { asText, languageAttributes, pageAddress } from '../../app/main-window/page-markup.ts'
import type { NativeWords } from '../../ground/words/native-text.ts'

type Words = Pick<NativeWords, 't' | 'language'>

/** While the way to a server opens. */
export function connectingPage(name: string, { t, language }: Words): string {
  const text = asText(t('native.sshLaunch.connecting', { name }))
  return page(language(), text, `<p role="status"><span class="spinner" aria-hidden="true"></span>${text}</p>`)
}

/** Only where this computer can't open in its place. */
export function unreachablePage({ name, reason }: { name: string; reason: string }, { t, language }: Words): string {
  const title = asText(t('native.dialog.unreachable.title', { name }))
  const lines = [reason, t('native.sshLaunch.pickPlace')].map((line) => `<p>${asText(line)}</p>`)
  return page(language(), title, `<div role="alert"><h1>${title}</h1>${lines.join('')}</div>`)
}

const page = (lang: string, title: string, content: string) =>
  pageAddress(`<!doctype html>
<html ${languageAttributes(lang)}>
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
    <title>${title}</title>
    <style>
      :root { color-scheme: light dark; background: light-dark(#fcfcfb, #131313); color: light-dark(#62625c, #a4a49c); }
      * { box-sizing: border-box; margin: 0; }
      body {
        display: grid; place-items: center; min-height: 100vh; padding: 24px;
        font: 15px/1.5 system-ui, sans-serif; text-align: center; overflow-wrap: anywhere;
      }
      div { max-width: 420px; }
      h1 { margin-bottom: 10px; color: light-dark(#1d1d1b, #ecece8); font-size: 18px; line-height: 1.35; }
      h1, p { text-wrap: balance; }
      p + p { margin-top: 8px; }
      .spinner {
        display: inline-block; width: 14px; height: 14px; margin-inline-end: 9px; vertical-align: -2px;
        border: 2px solid light-dark(#e2e2dd, #333330); border-top-color: light-dark(#28614f, #7ac7b0);
        border-radius: 50%; animation: turn .9s linear infinite;
      }
      @keyframes turn { to { rotate: 1turn; } }
      @media (prefers-reduced-motion: reduce) { .spinner { animation: none; } }
    </style>
  </head>
  <body>${content}</body>
</html>`)
