import { PAIRING_TOKEN, TOKEN_PREFIXES } from '../../ground/token-forms.ts'

/** Without the digits and letters that are easily taken for each other. */
const CODE = /^[2-9A-HJ-NP-Z]{12}$/

export type PairingCodeProblem = 'emailCode' | 'oldCode' | 'scriptKey' | 'notACode'
type PairingCode =
  | {
      readonly code: string | null
      /** What a QR code carries in place of a code to type. */
      readonly credential: string | null
    }
  | { readonly problem: PairingCodeProblem }

/** Reads what a person gives as a pairing code, in any case and with anything between its symbols. None is no problem. */
export function readPairingCode(given: string): PairingCode {
  const text = given.trim()
  if (!text) return { code: null, credential: null }
  if (text.startsWith(TOKEN_PREFIXES.session)) return { problem: 'scriptKey' }
  if (PAIRING_TOKEN.test(text)) return { code: null, credential: text }

  const digits = text.replace(/[\s-]/g, '')
  if (/^\d{8}$/.test(digits)) return { problem: 'emailCode' }
  if (/^\d{6}$/.test(digits)) return { problem: 'oldCode' }

  const symbols = text.toUpperCase().replace(/[^A-Z0-9]/g, '')
  if (!CODE.test(symbols)) return { problem: 'notACode' }
  return { code: symbols.replace(/.{4}(?=.)/g, '$&-'), credential: null }
}
