import { encodeBase64 } from 'tamber-shared/base64'

const LATIN =
  'U+0000-00FF,U+0131,U+0152-0153,U+02BB-02BC,U+02C6,U+02DA,U+02DC,U+0304,U+0308,U+0329,U+2000-206F,U+20AC,U+2122,U+2191,U+2193,U+2212,U+2215,U+FEFF,U+FFFD'
const FACES: [family: string, file: string][] = [
  ['Inter', require('@fontsource-variable/inter/files/inter-latin-wght-normal.woff2')],
  ['JetBrains Mono', require('@fontsource-variable/jetbrains-mono/files/jetbrains-mono-latin-wght-normal.woff2')],
]

// One file holds every weight. Other scripts are left to the device, which has better fonts for them than we could send.
const rules = FACES.map(
  ([family, file]) =>
    `@font-face{font-family:"${family}";src:url("${file}") format("woff2");font-weight:100 900;font-display:swap;unicode-range:${LATIN}}`,
).join('\n')
// The picture that a start begins with may have brought them: fonts that come or go make the browser draw all texts again.
if (document.getElementById('fonts')?.textContent !== rules) {
  document.getElementById('fonts')?.remove()
  const style = document.createElement('style')
  style.id = 'fonts'
  style.textContent = rules
  document.head.append(style)
}

export const textFont = 'Inter, system-ui, -apple-system, "Segoe UI", Roboto, Arial, sans-serif'

let face: Promise<string | null> | null = null
/** The app's own face for a page that cannot read the app's files. */
export function loadPageFontFace(): Promise<string | null> {
  face ??= fetch(FACES[0]?.[1] ?? '')
    .then((response) => response.arrayBuffer())
    .then((bytes) => `data:font/woff2;base64,${encodeBase64(new Uint8Array(bytes))}`)
    .catch(() => {
      // The next page asks again.
      face = null
      return null
    })
  return face
}
