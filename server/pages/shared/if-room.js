/** Keeps what the page can do without. What the person writes may have taken all the room. */
export function keepIfRoom(name, text, storage = localStorage) {
  try {
    storage.setItem(name, text)
  } catch {}
}
