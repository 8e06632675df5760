/** "de_AT.UTF-8" is the tag "de-AT". The person's list of languages comes before the locale, unless that is plain "C". */
export function languageTag({ LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG }: NodeJS.ProcessEnv): string {
  const locale = LC_ALL || LC_MESSAGES || LANG || 'C'
  const preferred = locale === 'C' ? '' : LANGUAGE.split(':')[0]
  const name = (preferred || locale).replace(/[.@].*/, '').replace('_', '-')
  return /^[a-z]{2,3}(-[A-Za-z]+)?$/.test(name) ? name : 'en-US'
}
