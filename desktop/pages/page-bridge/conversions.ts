import { RAIL_ACTIONS } from './shared-lists.ts'

/*
 * How a page's arguments become those that are sent. An operation names one conversion for each argument that it
 * forwards; whatever else a page passes is dropped. The main process checks all that arrives.
 */

export const asIs = (value: unknown) => value
export const asIsOrNone = (value: unknown) => value ?? null
export const none = () => null
export const text = (value: unknown) => String(value)
export const textOrEmpty = (value: unknown) => String(value ?? '')
export const textOrNone = (value: unknown) => (value === null ? null : String(value))
export const yes = (value: unknown) => value === true
export const notFalse = (value: unknown) => value !== false
export const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
export const texts = (value: unknown) => list(value).map(String)
export const isText = (value: unknown): value is string => typeof value === 'string'
export const isYesOrNo = (value: unknown): value is boolean => typeof value === 'boolean'

/** The name of a page of Settings. */
export const pageName = (value: unknown) => (isText(value) && /^[a-z-]{1,32}$/.test(value) ? value : '')

export const isRailAction = (value: unknown) => (RAIL_ACTIONS as readonly unknown[]).includes(value)

/** For callbacks that only learn that something happened. */
export const nothing = () => []
