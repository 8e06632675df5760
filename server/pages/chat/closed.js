import { keepIfRoom } from '../shared/if-room.js'

const KEPT = 'kiv-closed:'

/** What the person has closed stays so on the next page: each look at another place brings one. `news` is what it said. */
export const isClosed = (card, news) => localStorage.getItem(KEPT + card) === news
export const keepClosed = (card, news) => keepIfRoom(KEPT + card, news)
