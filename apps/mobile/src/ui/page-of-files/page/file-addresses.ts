/** Nobody can own this name: addresses below it mean files of the page's folder. */
export const FILES_ORIGIN = 'https://files.invalid'

const addressOf = (path: string) => `${FILES_ORIGIN}/${path.split('/').map(encodeURIComponent).join('/')}`

/** The file that an address in a document means; null for one that leads elsewhere. */
export function filePathOf(address: string, document: string): string | null {
  try {
    const url = new URL(address, addressOf(document))
    if (url.origin !== FILES_ORIGIN) return null
    const path = decodeURIComponent(url.pathname.slice(1))
    return path.endsWith('/') || path === '' ? `${path}index.html` : path
  } catch {
    return null
  }
}

export const documentAddress = addressOf

const CSS_ADDRESSES = /url\(\s*(?:"([^"]*)"|'([^']*)'|([^)"'\s]+))\s*\)|@import\s+(?:"([^"]*)"|'([^']*)')/gi

/** Puts other addresses into a style sheet. */
export async function withCssAddresses(css: string, replace: (address: string) => Promise<string | null>) {
  const found = [...css.matchAll(CSS_ADDRESSES)]
  const replaced = await Promise.all(
    found.map((match) => {
      const address = match.slice(1).find((part) => part !== undefined)
      return address && !address.startsWith('#') ? replace(address) : null
    }),
  )
  let text = ''
  let end = 0
  for (const [at, match] of found.entries()) {
    const address = replaced[at]
    if (!address) continue
    text += css.slice(end, match.index) + (match[0].startsWith('@') ? `@import "${address}"` : `url("${address}")`)
    end = match.index + match[0].length
  }
  return text + css.slice(end)
}
