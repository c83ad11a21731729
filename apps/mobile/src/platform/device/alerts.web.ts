/*
 * Builds an alert from a browser dialog element and shows it as a modal. A button leads straight
 * to leave, while Escape, which arrives through the shared back-button handlers, and the dialog's
 * own cancel event go through dismiss first. leave ends the subscription, removes the dialog and
 * only then runs the action, so an action may open the next alert. The answer reaches the caller
 * through onPress or onDismiss.
 */
import { textFont } from '../screen/fonts'
import type { AlertButton, AlertRequest } from './alerts-types'
import { subscribeBackButton } from './back-button'

/** Light or dark as the page is: see `matchSurroundings`. */
const STYLE = `
  dialog.zephyn-alert { border: 0; border-radius: 20px; padding: 20px; width: min(360px, calc(100vw - 40px)); box-sizing: border-box;
    color: light-dark(#262626, #f3f1f5); background: light-dark(#ffffff, #292929); font: 16px/24px ${textFont}; }
  dialog.zephyn-alert::backdrop { background: light-dark(rgba(32, 28, 38, 0.4), rgba(0, 0, 0, 0.52)); }
  dialog.zephyn-alert h2 { margin: 0; font-size: 16px; font-weight: 600; }
  dialog.zephyn-alert p { margin: 8px 0 0; font-size: 15px; white-space: pre-wrap; opacity: 0.75; }
  dialog.zephyn-alert div { display: flex; flex-wrap: wrap-reverse; gap: 8px; margin-top: 20px; }
  dialog.zephyn-alert button { flex: 1 1 auto; min-height: 44px; padding: 0 16px; border: 0; border-radius: 999px;
    background: light-dark(#f0eef0, #343137); color: inherit; font: inherit; font-size: 15px; font-weight: 500;
    cursor: pointer; }
  @media (hover: hover) { dialog.zephyn-alert button:hover { opacity: 0.84; } }
  dialog.zephyn-alert button:active { opacity: 0.72; }
  dialog.zephyn-alert button[data-style="destructive"] { color: light-dark(#b3363a, #f2938d); }
  dialog.zephyn-alert button:last-child:not([data-style="cancel"]) { background: light-dark(#2879be, #78b7ee);
    color: light-dark(#ffffff, #172331); font-weight: 600; }
  dialog.zephyn-alert button[data-style="destructive"]:last-child { background: light-dark(#b3363a, #f2938d);
    color: light-dark(#ffffff, #3a1214); }
  @media (prefers-reduced-motion: no-preference) {
    dialog.zephyn-alert, dialog.zephyn-alert::backdrop { animation: zephyn-alert 160ms cubic-bezier(0.2, 0.8, 0.2, 1); }
    @keyframes zephyn-alert { from { opacity: 0; } }
  }`

/** The same dialog as on a device; the browser gives it focus, Escape and its role. */
export function showAlert({ title, message, buttons, onDismiss }: AlertRequest): void {
  const dialog = document.createElement('dialog')
  dialog.className = 'zephyn-alert'
  dialog.setAttribute('role', 'alertdialog')
  dialog.setAttribute('aria-label', title)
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
  const leave = (action?: () => void) => {
    // Declared further down, which works because leave runs only after showAlert has set it. If
    // the subscription stayed, dismiss would go on taking each Escape after the alert is gone.
    unsubscribe()
    dialog.close()
    dialog.remove()
    action?.()
  }
  for (const choice of choices) {
    const button = document.createElement('button')
    button.textContent = choice.label
    button.dataset.style = choice.style ?? 'default'
    button.addEventListener('click', () => leave(choice.onPress))
    // Order matters: the styles paint the last button as the main one, unless it is a cancel
    // button.
    row.append(button)
  }
  dialog.append(row)
  // With buttons given but no onDismiss, the alert stays open. It still returns true, so that the
  // press counts as taken and no handler added earlier is asked.
  const dismiss = () => {
    if (onDismiss || !buttons) leave(onDismiss)
    return true
  }
  // Escape belongs to the alert, not to what lies under it.
  const unsubscribe = subscribeBackButton(dismiss)
  // Catches a request to close that did not come as an Escape key press. The browser's own closing
  // is stopped, since it would skip leave and keep both the element and the subscription.
  dialog.addEventListener('cancel', (event) => {
    event.preventDefault()
    dismiss()
  })
  // showModal throws for a dialog that is not in the document, so it is appended first.
  document.body.append(dialog)
  dialog.showModal()
}
