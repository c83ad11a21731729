const account = document.getElementById('account')
const folder = document.getElementById('folder')
const { zephyn } = window

async function show() {
  const { accounts = [] } = (await zephyn.request('/oauth', { method: 'GET' })) ?? {}
  account.textContent = accounts.length > 0 ? `Connected: ${accounts.join(', ')}` : 'No account is connected.'
  folder.textContent = (await zephyn.request('/kv?key=folder', { method: 'GET' }))?.value ?? 'no folder'
}
document.getElementById('connect').onclick = async () => {
  await zephyn.request('/oauth/calendar/connect', { method: 'POST' })
  await show()
}
document.getElementById('choose').onclick = async () => {
  await zephyn.request('/wake', { method: 'POST', body: { choose: 'folder' } })
  await show()
}
zephyn.onEvent(show)
await show()
zephyn.ready()
