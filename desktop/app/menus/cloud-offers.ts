import * as v from 'valibot'

const brand = v.object({ source: v.optional(v.unknown()) })

export type CloudOffers = ReturnType<typeof createCloudOffers>

/** Whether the person is offered Clouds: only in the installed app itself, and not where a company put its own brand on it. */
export function createCloudOffers({
  possible,
  serverReady,
  request,
  onKnown,
}: {
  /** The installed app, on the computer that it works on. */
  possible: () => boolean
  serverReady: () => boolean
  /** Asks the local server. */
  request: (path: string, init: RequestInit) => Promise<Response>
  onKnown: () => void
}) {
  let branded: boolean | undefined
  let wasAsked = false

  const allowed = () => possible() && branded === false

  /** Asks for the brand until it is known. Without an answer it is asked again at the next chance. */
  async function readBrand() {
    wasAsked = true
    if (branded !== undefined || !possible()) return
    const answer = await askBrand()
    if (!answer || branded !== undefined) return
    branded = answer.source === 'file'
    onKnown()
  }

  async function askBrand() {
    try {
      const response = await request('/api/brand', { signal: AbortSignal.timeout(3_000) })
      return response.ok ? v.parse(brand, await response.json()) : undefined
    } catch {
      return undefined
    }
  }

  return {
    allowed,
    readBrand,
    /** The one that comes up during a launch is asked once the launch has time for it. */
    serverStarted: async () => wasAsked && readBrand(),
    async ready(): Promise<boolean> {
      if (serverReady()) await readBrand()
      return allowed()
    },
  }
}
