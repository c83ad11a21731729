/**
 * Shows the flow that the meter's program keeps and sends changes back. The first GET, the answer
 * to a PUT and a pushed flow event all end in show, which also enables the field once a value is
 * there.
 */
const flow = document.getElementById('flow')
const shown = document.getElementById('shown')
const { zephyn } = window

function show({ litres }) {
  flow.value = litres
  flow.disabled = false
  shown.textContent = `${litres} litres an hour`
}

zephyn.onEvent(({ channel, data }) => {
  if (channel === 'flow') show(data)
  if (channel === 'answer') document.getElementById('answer').textContent = data
})
flow.onchange = () => zephyn.request('/flow', { method: 'PUT', body: { litres: Number(flow.value) } }).then(show)
for (const button of document.querySelectorAll('menu button'))
  button.onclick = async () => {
    document.getElementById('answer').textContent = await zephyn.request(`/ask/${button.id}`, { method: 'POST' })
  }
show(await zephyn.request('/flow', { method: 'GET' }))
zephyn.ready()
