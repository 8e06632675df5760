/** What the person has from each service of the desktop. Nobody misses those that aren't here. */
const GIVES: Readonly<Record<string, string>> = {
  'org.freedesktop.Notifications': 'notes',
  'org.freedesktop.UPower': 'news of the battery',
  'org.freedesktop.login1': 'news of sleep',
  'org.freedesktop.secrets': 'a keyring',
  'org.kde.StatusNotifierWatcher': 'a tray',
}
/** A start has asked for most of them by then. */
const SOON_MS = 2_000

/** Says in one line what this desktop doesn't give. Much of it is missing on a server, or in a session from afar. */
export function tellLacking(log: (line: string) => void) {
  const told = new Set<string>()
  const lacking = new Set<string>()

  return (service: string) => {
    const what = GIVES[service]
    if (!what || told.has(what)) return
    told.add(what)
    lacking.add(what)
    if (lacking.size > 1) return
    setTimeout(() => {
      // Made only here: it takes 10 ms.
      const inOneLine = new Intl.ListFormat('en', { type: 'conjunction' })
      log(`the app does without ${inOneLine.format([...lacking].sort())}: this desktop offers none`)
      lacking.clear()
    }, SOON_MS).unref()
  }
}
