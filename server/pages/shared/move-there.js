import { attempt } from './controls.js'

/** That server is lent this computer from then on, so the person reads it before. */
export const LENDS_THERE = 'The bots there can then change your files here. Settings, “Lending”, ends that.'

const AWAY = ['reconnecting', 'cantReach']

/**
 * Has all bots move to a server that the person saved. The desktop refuses one that is off as one that nobody here is
 * signed in to.
 */
export async function moveThere({ retry, status }, server, start) {
  const { value, trouble } = await attempt(start)
  if (!trouble) return value
  await retry(server)
  const isAway = (await status()).some(({ id, state }) => id === server && AWAY.includes(state))
  throw new Error(isAway ? 'It doesn’t answer now. Try again once it is back.' : trouble)
}
