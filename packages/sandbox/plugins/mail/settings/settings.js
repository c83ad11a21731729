const signature = document.getElementById('signature')
const outcome = document.getElementById('outcome')
const { zephyn } = window

signature.value = (await zephyn.request('/kv?key=signature', { method: 'GET' }))?.value ?? ''
signature.disabled = false
document.getElementById('form').onsubmit = async (event) => {
  event.preventDefault()
  await zephyn.request('/kv', { method: 'PUT', body: { key: 'signature', value: signature.value } })
  outcome.textContent = 'Saved'
}
zephyn.ready()
