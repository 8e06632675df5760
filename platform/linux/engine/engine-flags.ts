const disabledFeatures = [
  // The page events count on each document being loaded anew, and on one document at a time.
  'BackForwardCache',
  'Prerender2',
  'OptimizationHints',
  'MediaRouter',
  // These ask the engine's maker: for the time, what the fields of a form are for, and when to offer a translation.
  'NetworkTimeServiceQuerying',
  'AutofillServerCommunication',
  'TranslateRankerQuery',
  'TranslateRankerEnforcement',
  // A process kept ready for the next page. A start has pages of its own ready, and would wait for its making.
  'SpareRendererForSitePerProcess',
  // A thread in each process that wakes every ten seconds, to tell the engine's maker of one that hangs.
  'EnableHangWatcher',
  // Other programs, and whoever sees the locked screen, would be told the title of a page that plays something.
  'HardwareMediaKeyHandling',
  // Pages in minimised windows would stand still.
  'InfiniteTabsFreezing',
  'InfiniteTabsFreezingOnMemoryPressure',
  // It opens a sheet of the engine's own over the window.
  'WebPayments',
  // A button over each PDF file that would send it to the engine's maker.
  'PdfSaveToDrive',
  // In place of a server without encryption, whoever has one with it at that host would show in the window.
  'HttpsUpgrades',
  // Unless the person had clicked in the page before, it would give way to a white one until another site's has drawn itself.
  'LimitCrossOriginNonActivatedPaintHolding',
]
const enabledFeatures = [
  // On Linux the network's process has no sandbox of its own, and starting it takes 80 ms.
  'NetworkServiceInProcess2',
  // A host can have servers of several people, each at a port: none gets the sessions of the others.
  'EnablePortBoundCookies',
  // A frame of somebody else's would have what the person types beside it.
  'BlockingFocusWithoutUserActivation',
  // A page could keep Escape from ending its full screen. Asked first, the engine refuses, unless the app's rules let it.
  'KeyboardLockPrompt',
  // What the sites of a session may store together, in bytes. One page could fill the disk, and nothing more be saved.
  `StorageQuotaSettings:PoolSizeBytes/${1024 ** 3}`,
]
/** Nobody is there. The engine's own requests go here, since it has no switch that ends them. */
const nowhere = '127.0.0.1:9'

/**
 * What pages do without, since the engine would ask the person by itself, past the app's rules, or open a window that
 * nobody sees. For files they fall back on fields and downloads, which the app's own pickers serve.
 */
const withheld = [
  'FileSystemAccessLocal',
  'DocumentPictureInPictureAPI',
  // It takes the mouse from the whole desktop, again after each click.
  'EyeDropperAPI',
  'Serial',
  'WebBluetooth',
  'WebHID',
  'WebUSB',
  'WebIdentityDigitalCredentials',
  // It asks whether to sign in with another site's account, again as soon as it is closed.
  'FedCm',
  // These wake a site's worker when its page is long gone, the first by way of the engine's maker.
  'PushMessaging',
  'BackgroundFetch',
  // It lets a site's worker live on without its page, and so pass for one of the next page's.
  'SharedWorkerExtendedLifetime',
  // The engine's maker would be sent what the person says to a server of their own.
  'ScriptedSpeechRecognition',
  'UnprefixedSpeechRecognition',
]

/** What every start of the engine is given, besides the page to open. */
export function engineFlags({
  folder,
  switches,
  asRoot,
}: {
  folder: string
  switches: ReadonlyMap<string, string>
  asRoot: boolean
}): string[] {
  const disabled = [...disabledFeatures, ...(switches.get('disable-features') ?? '').split(',')].filter(Boolean)
  const own = [...switches].filter(([name]) => name !== 'disable-features')
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${folder}`,
    '--ozone-platform=x11',
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-default-apps',
    '--disable-sync',
    `--enable-features=${enabledFeatures.join(',')}`,
    '--disable-background-networking',
    '--disable-component-update',
    `--component-updater=url-source=http://${nowhere}/`,
    `--gaia-url=http://${nowhere}/`,
    // It would ask its maker for one as soon as a page uses the microphone.
    '--disable-optimization-guide-model-downloads-for-benchmarking',
    // It fetches dictionaries from there, also those that it was told not to use.
    `--host-rules=MAP redirector.gvt1.com ${nowhere}`,
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // What pages in minimised windows do for the person mustn't wait for them.
    '--disable-background-timer-throttling',
    // Whether to try a failed address again is the app's to say.
    '--disable-auto-reload',
    '--hide-crash-restore-bubble',
    '--noerrdialogs',
    // A link can name others to be told of a click. So an app in a chat, which may ask nobody, could send off what it holds.
    '--no-pings',
    `--disable-blink-features=${withheld.join(',')}`,
    // The desktop's own dialog for printing is the one that people know.
    '--disable-print-preview',
    '--disable-search-engine-choice-screen',
    // Each page has its true size as soon as it has its place. Until then, a large one is only more to draw.
    '--window-size=300,200',
    // What pages store, such as a letter that isn't sent yet, lies on the disk a second later. Otherwise that can take more
    // than a minute, and is lost where the computer goes off or the session ends.
    '--enable-aggressive-domstorage-flushing',
    // The desktop's keyring is the app's to ask.
    '--password-store=basic',
    `--disable-features=${[...new Set(disabled)].join(',')}`,
    // The engine refuses to run its sandbox as root.
    ...(asRoot ? ['--no-sandbox'] : []),
    // It would warn of some of these in a bar over every page.
    '--test-type',
    ...own.map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`)),
  ]
}
