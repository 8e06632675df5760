/** How this computer's phone link stands. */
export interface PhoneLink {
  /** Its program runs. */
  readonly enabled?: boolean
  readonly error?: string
  /** The person wants the computer to stay awake for it. */
  readonly keepAwake?: boolean
}

/** Whether a phone or another of the person's computers can reach this one. Either way in is enough. */
export const isReachable = (link: PhoneLink = {}, share: { readonly on?: boolean } = {}): boolean =>
  (link.enabled === true && !link.error) || share.on === true
