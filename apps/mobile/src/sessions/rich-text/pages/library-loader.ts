export const addElementJs = (tag: 'style' | 'script', text: string): string =>
  `;(function (element) { element.textContent = ${text}; document.head.appendChild(element) })(document.createElement('${tag}'));`

/** The program that adds a library to a page and then runs `code`; when that fails or takes too long, `failCode`. */
export const loaderJs = (
  library: { name: string; timeoutMs: number; elements: string },
  code: string,
  failCode: string,
): string => `;(function () {
  var done = false
  var timer = setTimeout(fail, ${library.timeoutMs})
  function finish() { done = true; clearTimeout(timer) }
  function fail() {
    if (done) return
    finish()
    try { ${failCode} } catch (error) {}
  }
  try {
    ${library.elements}
    if (!window.${library.name}) return fail();
    (function () { ${code} })()
    finish()
  } catch (error) { fail() }
})()`
