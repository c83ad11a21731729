/** Puts formulas in the place of their sources, once the library is in the page. One that fails keeps its source. */
export const TYPESET_FORMULAS_JS = `;[].forEach.call(document.querySelectorAll('[data-latex]'), function (holder) {
  var source = holder.getAttribute('data-latex')
  try { katex.render(source, holder, { displayMode: holder.hasAttribute('data-katex-display'), throwOnError: false, strict: 'ignore' }) }
  catch (error) { holder.textContent = source }
})`
