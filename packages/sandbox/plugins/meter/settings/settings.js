/**
 * Puts the typed key to the secrets path; the field is emptied and Saved appears just after that
 * request succeeds.
 */
const key = document.getElementById('key')
const outcome = document.getElementById('outcome')
const { zephyn } = window

document.getElementById('form').onsubmit = async (event) => {
  event.preventDefault()
  await zephyn.request('/secrets/meter-key', { method: 'PUT', body: { value: key.value } })
  key.value = ''
  outcome.textContent = 'Saved'
}
zephyn.ready()
