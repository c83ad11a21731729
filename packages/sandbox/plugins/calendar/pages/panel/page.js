const list = document.getElementById('entries')
const { zephyn } = window

function show(entries) {
  list.replaceChildren(
    ...entries.map(({ day, title }) => Object.assign(document.createElement('li'), { textContent: `${day} ${title}` })),
  )
}
document.getElementById('empty').onclick = async () =>
  show((await zephyn.request('/entries', { method: 'DELETE' })).entries)
zephyn.onEvent(({ channel, data }) => {
  if (channel === 'entries') show(data)
})
show((await zephyn.request('/entries', { method: 'GET' })).entries)
zephyn.ready()
zephyn.seen(Date.now())
