/** Texts of mails never become markup. */
export function element(name, ...children) {
  const made = document.createElement(name)
  made.append(...children)
  return made
}
