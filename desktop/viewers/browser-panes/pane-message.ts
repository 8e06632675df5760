import { isRecord } from '../../ground/forms.ts'

/** The kind of all messages about bots' browsers on the server's private port. */
export const PANE_MESSAGE = 'marlzelk:browser-pane'

export const isPaneMessage = (raw: unknown): raw is { readonly type: string; readonly op?: unknown } =>
  isRecord(raw) && raw.type === PANE_MESSAGE
