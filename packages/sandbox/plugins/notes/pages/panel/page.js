/**
 * Lists the kept notes and adds one on submit. The POST answers with the whole list, so show
 * replaces the items instead of appending.
 */
const { zephyn } = window
const text = document.getElementById('text')
const notes = document.getElementById('notes')

const show = (all) =>
  notes.replaceChildren(...all.map((note) => Object.assign(document.createElement('li'), { textContent: note })))
document.getElementById('form').onsubmit = async (event) => {
  event.preventDefault()
  show(await zephyn.request('/notes', { method: 'POST', body: { text: text.value } }))
  text.value = ''
}
show(await zephyn.request('/notes'))
zephyn.ready()
