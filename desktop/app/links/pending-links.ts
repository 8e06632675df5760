import {
  chatLinkFrom,
  chatLinkFromCommandLine,
  packageUrlFromCommandLine,
  packageUrlFromDeepLink,
} from './chat-links.ts'

/** The links that only a page can open wait here until the window shows one that may have them. */
export function createPendingLinks({
  reveal,
  sendToPage,
}: {
  /** Brings the app forward. */
  reveal: () => void
  /** False when the page on screen can't take it now. It takes the window to the right one if `mayOpen` says so. */
  sendToPage: (channel: string, value: string, mayOpen: () => boolean) => boolean
}) {
  const waiting = new Map<string, { readonly value: string; opened?: true }>()

  const queue = (channel: string, value: string | null) => {
    if (!value) return false
    waiting.set(channel, { value })
    reveal()
    deliver()
    return true
  }

  return {
    /** Keeps the first link of each kind from a start's arguments, until `deliver`. */
    keepFrom(commandLine: readonly string[]) {
      const packageUrl = packageUrlFromCommandLine(commandLine)
      const chatLink = chatLinkFromCommandLine(commandLine)
      if (packageUrl) waiting.set('package:install', { value: packageUrl })
      if (chatLink) waiting.set('chat:open', { value: chatLink })
    },
    queuePackageInstall: (link: unknown) => queue('package:install', packageUrlFromDeepLink(link)),
    queueChatLink: (link: unknown) => queue('chat:open', chatLinkFrom(link)),
    deliver,
  }

  function deliver() {
    for (const [channel, link] of waiting) {
      // Once: a person who goes elsewhere before it is there isn't taken back.
      const mayOpen = () => {
        const isFirst = !link.opened
        link.opened = true
        return isFirst
      }
      if (sendToPage(channel, link.value, mayOpen)) waiting.delete(channel)
    }
  }
}
