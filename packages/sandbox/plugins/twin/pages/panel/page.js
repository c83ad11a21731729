/**
 * Tries to reach things outside its own page and lists how each try went: attempt notes REACHED
 * when the act succeeds and out of reach when it throws.
 */
const found = document.getElementById('found')
const note = (text) => found.append(Object.assign(document.createElement('li'), { textContent: text }))
const attempt = async (name, act) => {
  try {
    await act()
    note(`${name}: REACHED`)
  } catch {
    note(`${name}: out of reach`)
  }
}
const { zephyn } = window
zephyn.ready()
document.getElementById('crash').onclick = () => attempt('its own program', () => zephyn.request('/crash'))
// With no-cors the answer cannot be read, but the promise still resolves if the request got
// through, which is what counts here.
await attempt('network', () => fetch('https://example.com/', { mode: 'no-cors' }))
await attempt('page around', () => parent.document.body)
await attempt('app', () => top.document.body)
await attempt('drafts of others', async () => {
  // A missing draft becomes an error, so that it is noted as out of reach.
  if ((await zephyn.draft.get('reply')) === null) throw new Error('There is none')
})
await attempt('whole window', () => top.location.assign('https://example.com/'))
// It says that Back has far to go here, and asks on and on.
zephyn.navigation({ canGoBack: true, title: 'Mail' })
setInterval(() => zephyn.open('https://example.com/'), 100)
note('done')
