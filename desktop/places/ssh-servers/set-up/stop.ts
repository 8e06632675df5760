/** Ends a set-up with a code, which its page has words for. */
export class Stop extends Error {
  readonly code: string
  readonly detail: string

  constructor(code: string, detail = '') {
    super(detail || code)
    this.code = code
    this.detail = detail
  }
}
