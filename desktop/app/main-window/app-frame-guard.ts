import type { Navigation } from '../../../platform/pages.ts'

const OWN_DOCUMENTS = ['about:srcdoc', 'about:blank']

/**
 * Keeps a sandboxed app in its own document: by navigating its frame it could fetch any address it names. Only the page
 * that holds the frame may give it one.
 */
export function appFrameNavigationAllowed(navigation: Navigation | undefined): boolean {
  if (!navigation || navigation.frame.main) return true
  if (OWN_DOCUMENTS.includes(navigation.url.split('#')[0] ?? '')) return true
  try {
    return navigation.frame.origin() !== 'null' || givenByHolder(navigation)
  } catch {
    return false // The frame is gone.
  }
}

function givenByHolder({ frame, initiator }: Navigation): boolean {
  const holder = frame.parent()
  return holder !== undefined && initiator?.id === holder.id && initiator.origin() !== 'null'
}
