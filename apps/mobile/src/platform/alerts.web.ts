/*
 * Builds an alert from a browser dialog element, shows it as a modal and takes it off the page
 * again when the user answers. Buttons and the browser's cancel event both end in leave, which
 * closes the dialog before it runs the chosen action. Nothing is returned: the answer reaches the
 * caller through onPress or onDismiss.
 */
import type { AlertButton, AlertRequest } from './alerts-types'
import { textFont } from './fonts'

/** Light or dark as the page is: see `matchSurroundings`. */
const STYLE = `
  dialog.zephyn-alert { border: 0; border-radius: 20px; padding: 24px 24px 16px; width: min(320px, calc(100vw - 48px));
    color: light-dark(#262626, #f3f1f5); background: light-dark(#ffffff, #292929); font: 16px/24px ${textFont}; }
  dialog.zephyn-alert::backdrop { background: light-dark(rgba(32, 28, 38, 0.4), rgba(0, 0, 0, 0.52)); }
  dialog.zephyn-alert h2 { margin: 0; font-size: 17px; font-weight: 600; }
  dialog.zephyn-alert p { margin: 8px 0 0; font-size: 15px; white-space: pre-wrap; opacity: 0.75; }
  dialog.zephyn-alert div { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 16px; }
  dialog.zephyn-alert button { min-height: 44px; padding: 0 16px; border: 0; border-radius: 999px; background: none;
    color: inherit; font: inherit; font-size: 15px; font-weight: 600; cursor: pointer; }
  dialog.zephyn-alert button[data-style="destructive"] { color: light-dark(#b3363a, #f2938d); }
  dialog.zephyn-alert button[data-style="cancel"] { font-weight: 400; }`

/** The same dialog as on a device; the browser gives it focus, Escape and its role. */
export function showAlert({ title, message, buttons, onDismiss }: AlertRequest): void {
  const dialog = document.createElement('dialog')
  dialog.className = 'zephyn-alert'
  dialog.setAttribute('role', 'alertdialog')
  dialog.setAttribute('aria-label', title)
  // The styles sit inside the dialog, so they leave the page together with it.
  const style = document.createElement('style')
  style.textContent = STYLE
  const heading = document.createElement('h2')
  heading.textContent = title
  dialog.append(style, heading)
  if (message) {
    const text = document.createElement('p')
    text.textContent = message
    dialog.append(text)
  }
  const row = document.createElement('div')
  const choices: AlertButton[] = buttons ?? [{ label: 'OK' }]
  // The action comes last, so it may open another alert, or throw, without this dialog staying
  // behind.
  const leave = (action?: () => void) => {
    dialog.close()
    dialog.remove()
    action?.()
  }
  for (const choice of choices) {
    const button = document.createElement('button')
    button.textContent = choice.label
    button.dataset.style = choice.style ?? 'default'
    button.addEventListener('click', () => leave(choice.onPress))
    row.append(button)
  }
  dialog.append(row)
  dialog.addEventListener('cancel', (event) => {
    // The browser would only close the dialog and leave its element in the page. With buttons
    // given but no onDismiss, this handler keeps the alert open until a button is pressed.
    event.preventDefault()
    if (onDismiss || !buttons) leave(onDismiss)
  })
  // showModal throws for a dialog that is not in the document, so it is appended first.
  document.body.append(dialog)
  dialog.showModal()
}
