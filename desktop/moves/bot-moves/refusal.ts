import * as v from 'valibot'
import type { CloudAnswer } from '../../cloud/sessions/owner-session.ts'
import { cleaner, lenient } from '../../ground/forms.ts'
import { sentence } from '../cloud-send/outcome.ts'

const said = cleaner(v.object({ error: lenient(v.string()) }))

/** A place's refusal in its own words, or in these where it has none. */
export const refusal = ({ body, status }: CloudAnswer, otherwise: string) =>
  Object.assign(new Error(sentence(said(body)?.error) ?? otherwise), { status })
