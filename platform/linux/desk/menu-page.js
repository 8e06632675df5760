// Shows one level of a menu and tells the main process what the person does with it. Runs as a bridge: `shell` is given.
const rowOf = ({ target }) => Number(target.closest?.('[data-row]')?.dataset.row ?? -1)
let over = -1

shell.on('draw', (turn, markup, widest, highest, direction) => {
  document.body.dir = direction
  document.body.innerHTML = markup
  over = -1
  const menu = document.body.firstElementChild
  menu.focus()
  menu.style.maxWidth = `min(440px, ${widest}px)`
  menu.style.maxHeight = `${highest}px`
  const { width, height } = menu.getBoundingClientRect()
  const places = [...menu.children].map((row) => row.getBoundingClientRect()).map(({ top, bottom }) => [top, bottom])
  const scrolls = menu.scrollHeight > menu.clientHeight
  shell.tell('drawn', turn, Math.ceil(width), Math.ceil(height), scrolls ? [] : places)
})

shell.on('mark', (row) => {
  document.querySelector('.marked')?.classList.remove('marked')
  const marked = document.querySelector(`[data-row="${row}"]`)
  marked?.classList.add('marked')
  if (known) marked?.focus()
  marked?.scrollIntoView({ block: 'nearest' })
})

/** Whoever has menus read out hears of the menu first, and would miss a row that comes at the same moment. */
let known = false
addEventListener('blur', () => {
  known = false
})
addEventListener('focus', () => {
  setTimeout(() => {
    known = true
    document.querySelector('.marked')?.focus()
  }, 300)
})

addEventListener('mousemove', (event) => {
  const row = rowOf(event)
  // A menu that opens under a resting pointer isn't pointed at yet.
  if (row === over || !(event.movementX || event.movementY)) return
  over = row
  shell.tell('over', row)
})
addEventListener('mouseout', ({ relatedTarget }) => {
  if (relatedTarget) return
  over = -1
  shell.tell('over', -1)
})
addEventListener('pointerdown', () => shell.tell('down'))
addEventListener('click', (event) => shell.tell('press', rowOf(event)))
addEventListener('contextmenu', (event) => event.preventDefault())
