const KEPT = 'kiv-closed:'

/** What the person has closed stays so on the next page: each look at another place brings one. `news` is what it said. */
export const isClosed = (card, news) => localStorage.getItem(KEPT + card) === news
export function keepClosed(card, news) {
  try {
    localStorage.setItem(KEPT + card, news)
  } catch {
    // What the person writes has taken all the room.
  }
}
