/**
 * Holds the text of a settings page and of the script that brings it to life, exported as a map
 * from path to content that is laid beside a plugin's manifest. The script fills the page from
 * three places, namely stored values, secrets and accounts, and sends each change at once, so
 * there is no save button. The key goes one way: the page learns whether one is saved but does not
 * read it back. The switch stays disabled until its stored value has arrived.
 */
const HTML = `<!doctype html>
<html lang="en">
  <title>Settings Playground</title>
  <style>
    body { margin: 0; padding: 16px; font: 16px/1.5 system-ui, sans-serif;
      background: var(--zephyn-background, #fff); color: var(--zephyn-text, #222) }
    label { display: flex; gap: 12px; align-items: center; min-height: 44px }
    input[type=password] { flex: 1; min-width: 0; min-height: 40px; box-sizing: border-box; font: inherit }
    fieldset { margin: 8px 0; border: 1px solid var(--zephyn-border, #ddd); border-radius: 12px }
  </style>
  <label><input type="checkbox" id="notifications" disabled> Notifications</label>
  <label>Key <input type="password" id="key" autocomplete="off"></label>
  <output id="saved"></output>
  <fieldset id="accounts"><legend>Default account</legend></fieldset>
  <script type="module" src="settings.js"></script>
</html>
`
/**
 * Loads run one after the other, and `ready()` comes last, so a request that fails stops the
 * script before it. With no stored value the switch is on, since only an explicit false turns it
 * off. The key field is emptied after its PUT has succeeded, so a failure leaves the typed text in
 * place. Without a default account the first one is checked. This text is itself a template
 * literal, so a backtick or a dollar sign with a brace inside it would break it.
 */
const SCRIPT = `const { zephyn } = window
const find = (id) => document.getElementById(id)

const { value = true } = (await zephyn.request('/kv?key=notifications', { method: 'GET' })) ?? {}
Object.assign(find('notifications'), { checked: value !== false, disabled: false })
find('notifications').onchange = ({ target }) =>
  zephyn.request('/kv', { method: 'PUT', body: { key: 'notifications', value: target.checked } })

const { secrets } = await zephyn.request('/secrets', { method: 'GET' })
const tell = (isSaved) => { find('saved').textContent = isSaved ? 'A key is saved' : 'No key yet' }
tell(secrets.includes('key'))
find('key').onchange = async ({ target }) => {
  await zephyn.request('/secrets/key', { method: 'PUT', body: { value: target.value } })
  target.value = ''
  tell(true)
}

const { accounts, defaultAccount } = await zephyn.request('/oauth', { method: 'GET' })
for (const account of accounts) {
  const choice = Object.assign(document.createElement('input'), { type: 'radio', name: 'account' })
  choice.checked = account === (defaultAccount ?? accounts[0])
  choice.onchange = () => zephyn.request('/oauth/login/default', { method: 'PUT', body: { accountId: account } })
  const row = document.createElement('label')
  row.append(choice, account)
  find('accounts').append(row)
}
zephyn.ready()
`

/** A settings page that keeps a switch, a key and an account. */
export const SETTINGS_PAGE = { 'settings/settings.html': HTML, 'settings/settings.js': SCRIPT }
