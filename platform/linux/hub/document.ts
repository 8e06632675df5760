/** What the scripts that are sent to pages find there, as far as they use it. */
export interface Document {
  readonly top: unknown
  readonly self: unknown
  readonly CharacterData: { readonly prototype: object }
  readonly FocusEvent: new (name: string, options: { readonly relatedTarget: EventTarget }) => Event
  readonly document: {
    createComment(text: string): EventTarget
    createElementNS(
      space: string,
      name: string,
    ): { attachShadow(options: { readonly mode: 'closed' }): { append(node: EventTarget): void } }
  }
  readonly navigator: { readonly userActivation: { readonly isActive: boolean } }
  addEventListener(
    name: string,
    run: (event: { readonly relatedTarget: EventTarget }) => void,
    options?: { readonly once: true },
  ): void
  dispatchEvent(event: Event): void
}
