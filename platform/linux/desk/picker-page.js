// What the file pickers' page does beyond a box: a list of any length, the path, the name and its ending.
const rowHeight = 32
const by = (id) => document.getElementById(id)
let entries = []
/** The row that keys move from, and all that are chosen: more than that one only where many files may be. */
let chosen = -1
let all = new Set()
/** Where a row of several, chosen with Shift, began. */
let first = -1
/** "name", "file", "files", "folder", or "content": a folder whose files go somewhere, so it has to be pointed at. */
let picks = ''
let shownPath = ''
let search = { text: '', at: 0 }

shell.on('draw', () => {
  picks = document.querySelector('main').dataset.picks
  if (by('name')) by('name').select()
  by('list').addEventListener('scroll', drawRows)
  new ResizeObserver(drawRows).observe(by('list'))
  showEnding()
  shell.tell('ready')
})

shell.on('folder', (folder) => {
  entries = folder.entries
  shownPath = folder.path
  by('path').value = folder.path
  by('path').scrollLeft = by('path').scrollWidth
  by('up').disabled = folder.top
  by('list').classList.toggle('empty', entries.length === 0)
  by('list').dataset.empty = folder.empty
  by('rows').replaceChildren()
  by('rows').style.height = `${entries.length * rowHeight + 8}px`
  by('list').scrollTop = 0
  stopMaking()
  if (document.activeElement === by('path')) by('list').focus()
  note('')
  for (const place of document.querySelectorAll('[data-place]')) {
    place.classList.toggle('here', Number(place.dataset.place) === folder.place)
  }
  choose(entries.findIndex(({ name }) => name === folder.chosen))
})

shell.on('note', note)

function note(text) {
  by('note').textContent = text
}

/** Only the rows in sight are in the page. Those that stay are the same ones: a new one would be read out anew. */
function drawRows() {
  const list = by('list')
  const top = Math.max(0, Math.floor(list.scrollTop / rowHeight) - 5)
  const last = Math.min(entries.length, top + Math.ceil(list.clientHeight / rowHeight) + 10)
  const drawn = new Map([...by('rows').children].map((row) => [Number(row.dataset.index), row]))
  for (const [index, row] of drawn) if (index < top || index >= last) row.remove()
  let next = null
  for (let index = last - 1; index >= top; index -= 1) {
    const row = drawn.get(index) ?? by('rows').insertBefore(drawRow(index), next)
    row.ariaSelected = String(all.has(index))
    next = row
  }
}

function drawRow(index) {
  const { name, folder } = entries[index]
  const row = document.createElement('div')
  row.className = folder ? 'row folder' : 'row file'
  row.role = 'option'
  row.id = `row-${index}`
  row.title = name
  row.ariaPosInSet = index + 1
  row.ariaSetSize = entries.length
  if (folder) row.ariaDescription = by('path').ariaLabel
  row.dataset.index = index
  row.style.top = `${index * rowHeight + 4}px`
  row.append(document.createElement('span'))
  row.firstChild.textContent = name
  return row
}

function choose(index, how) {
  if (picks !== 'files' || !how || chosen < 0) {
    all = new Set(index < 0 ? [] : [index])
    first = index
  } else if (how === 'one more') {
    if (!all.delete(index)) all.add(index)
    first = index
  } else {
    const [from, to] = [first, index].sort((a, b) => a - b)
    all = new Set(Array.from({ length: to - from + 1 }, (_, offset) => from + offset))
  }
  chosen = index
  const list = by('list')
  if (index >= 0) {
    by('path').value = shownPath
    const top = index * rowHeight
    list.scrollTop = Math.max(Math.min(list.scrollTop, top), top + rowHeight + 8 - list.clientHeight)
  }
  list.setAttribute('aria-activedescendant', `row-${index}`)
  drawRows()
  const entry = entries[index]
  if (entry && !entry.folder && by('name')) {
    by('name').value = entry.name
    showEnding()
  }
  if (['file', 'files', 'content'].includes(picks)) by('finish').disabled = !all.size
}

function open(entry) {
  if (entry?.folder) shell.tell('go', entry.name)
  else if (entry) finish()
}

function finish() {
  if (by('finish').disabled) return
  const ofFolder = picks === 'folder' || picks === 'content'
  const path = by('path').value
  if (by('name')) {
    if (by('name').value.trim()) shell.tell('finish', by('name').value.trim() + ending())
  } else if (path !== shownPath) shell.tell(ofFolder ? 'finish' : 'go', path)
  else if (ofFolder) shell.tell('finish', entries[chosen]?.name ?? '.')
  else {
    const files = [...all].sort((a, b) => a - b).flatMap((index) => (entries[index].folder ? [] : entries[index].name))
    if (files.length) shell.tell('finish', ...files)
    else if (entries[chosen]) shell.tell('go', entries[chosen].name)
  }
}

/** The ending that the typed name still lacks. */
function ending() {
  const filter = by('filter')?.value.split(' ') ?? []
  const own = by('ending').dataset.ending
  const endings = filter.length && !filter.includes('*') ? filter.map((one) => `.${one}`) : [own]
  const typed = by('name').value.trim().toLowerCase()
  return endings.some((one) => typed.endsWith(one.toLowerCase())) ? '' : endings[0]
}

function showEnding() {
  if (by('name')) by('ending').textContent = ending()
}

function startMaking() {
  by('making').hidden = false
  by('made').value = ''
  by('made').focus()
}

function stopMaking() {
  if (by('making').hidden) return
  by('making').hidden = true
  by('list').focus()
}

const presses = {
  up: () => shell.tell('up'),
  new: () => (by('making').hidden ? startMaking() : stopMaking()),
  create: () => by('made').value.trim() && shell.tell('create', by('made').value.trim()),
  cancel: () => shell.tell('cancel'),
  finish,
  // The person wants another ending: it becomes part of the text.
  ending() {
    if (by('filter')) return
    by('name').value += ending()
    by('ending').dataset.ending = ''
    showEnding()
    by('name').focus()
  },
}

const howFar = ({ shiftKey, ctrlKey }) => (shiftKey ? 'up to' : ctrlKey && 'one more')

addEventListener('click', (event) => {
  const { target, detail: clicks } = event
  const button = target.closest('button')
  const row = target.closest('.row')
  if (button?.dataset.place) shell.tell('place', button.dataset.place)
  else if (button) presses[button.id]?.()
  else if (row && clicks === 2) open(entries[row.dataset.index])
  else if (row) choose(Number(row.dataset.index), howFar(event))
})
addEventListener('submit', (event) => event.preventDefault())
addEventListener('input', ({ target }) => {
  if (target.id === 'hidden') shell.tell('hidden', target.checked)
  else if (target.id === 'endings') shell.tell('filter', target.value)
  else if (target.id === 'path') by('finish').disabled = false
  else showEnding()
})

const enters = {
  path: () => shell.tell('go', by('path').value),
  made: presses.create,
  list: () => (entries[chosen] ? open(entries[chosen]) : finish()),
}
const shortcuts = {
  'ctrl+l': () => by('path').select(),
  'ctrl+h': () => by('hidden').click(),
  'ctrl+N': startMaking,
  'alt+ArrowUp': presses.up,
}

addEventListener(
  'keydown',
  (event) => {
    const { key, target } = event
    const chord = `${event.ctrlKey ? 'ctrl+' : ''}${event.altKey ? 'alt+' : ''}${key}`
    const inList = target.id === 'list' && listKey(chord, event.shiftKey && 'up to')
    const run =
      shortcuts[chord] ||
      (key === 'Enter' && !event.repeat && enters[target.id]) ||
      (key === 'Escape' && !by('making').hidden && stopMaking)
    if (run) run()
    if (run || inList) event.preventDefault()
  },
  true,
)

/** Moves in the list; letters typed quickly one after the other are the start of a name. */
function listKey(key, how) {
  const page = Math.floor(by('list').clientHeight / rowHeight) - 1
  const steps = { ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page, Home: -Infinity, End: Infinity }
  if (key === 'Backspace') return presses.up() ?? true
  if (key === 'ctrl+a' && picks === 'files' && entries.length) {
    choose(entries.findIndex(({ folder }) => !folder))
    choose(entries.length - 1, 'up to')
    return true
  }
  if (key in steps) {
    choose(Math.max(0, Math.min(entries.length - 1, Math.max(chosen, steps[key] > 0 ? -1 : 0) + steps[key])), how)
    return true
  }
  if (key.length !== 1) return false
  const now = performance.now()
  search = { text: (now - search.at < 800 ? search.text : '') + key.toLowerCase(), at: now }
  const found = entries.findIndex(({ name }) => name.toLowerCase().startsWith(search.text))
  if (found >= 0) choose(found)
  return true
}
