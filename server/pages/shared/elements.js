/** Makes an element. A function is a listener: `onclick`. What is undefined or false is left out, children too. */
export function h(tag, given = {}, ...children) {
  const element = document.createElement(tag)
  for (const [name, value] of Object.entries(given)) {
    if (typeof value === 'function') element.addEventListener(name.slice(2), value)
    else if (value !== undefined && value !== false) element.setAttribute(name, value === true ? '' : value)
  }
  element.append(...children.flat().filter((child) => child !== undefined && child !== false))
  return element
}

/**
 * Shows these elements in the place of those before. One that is the same stays, as news may come while somebody presses it:
 * by default, one whose button says the same. `data-of` tells those of different things apart.
 */
export function redraw(element, children, isSame = saysTheSame) {
  const before = [...element.children]
  for (const [at, child] of children.entries()) {
    if (!before[at]) element.append(child)
    else if (!isSame(before[at], child)) before[at].replaceWith(child)
  }
  for (const left of before.slice(children.length)) left.remove()
}

const words = (one) => one.querySelector('button')?.textContent ?? one.textContent
const saysTheSame = (one, other) => one.dataset.of === other.dataset.of && words(one) === words(other)
/** For `redraw`: nothing about it has changed. */
export const isEqual = (one, other) => one.isEqualNode(other)

const hearing = new WeakMap()

/**
 * Has an element hear news, such as `fwb.accounts.onChanged`, for as long as anybody has a use for it. One that was left
 * would otherwise stay, with all around it, until the page is loaded anew.
 */
export function hears(element, news, run) {
  hearing.set(element, run)
  const there = new WeakRef(element)
  const off = news((...said) => {
    const left = there.deref()
    if (left) hearing.get(left)(...said)
    else off()
  })
}

/** For `hears`: whatever one of these tells. */
export const eachOf =
  (...news) =>
  (run) => {
    const offs = news.map((one) => one(run))
    return () => {
      for (const off of offs) off()
    }
  }

/** A text of the person's: it may run the other way than the page, and stays where the page puts it. */
export const own = (text) => h('bdi', {}, text)

/** Text for those who hear the page instead of seeing it. */
export const unseen = (text) => h('span', { class: 'unseen' }, text)

/** A way back that only a narrow window needs, where the list and what it opens take turns. */
export const back = (to, label) => h('button', { class: 'back quiet', 'data-to': to, 'aria-label': label }, '‹')

/** The words of the button that was last clicked: drawn anew, it is still the same one to the person. */
let clicked
addEventListener(
  'click',
  (event) => {
    const words = event.target.closest?.('button')?.textContent
    // A double click is meant for what was there at first, not for the button that took its place, such as "Yes, remove".
    // A third click is no accident, however quick.
    if (event.detail === 2 && words !== clicked) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
    clicked = words
  },
  true,
)
