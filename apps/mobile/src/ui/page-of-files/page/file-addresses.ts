/** Nobody can own this name: addresses below it mean files of the page's folder. */
export const FILES_ORIGIN = 'https://files.invalid'

function addressOf(path: string): string {
  const [file = '', query] = own.keepsQueries ? path.split(/\?(.*)/s) : [path]
  return `${FILES_ORIGIN}/${file.split('/').map(encodeURIComponent).join('/')}${query ? `?${query}` : ''}`
}

/** How else a page may name its own files, and whether what follows a "?" says which file is meant. */
export interface OwnAddresses {
  aliases: readonly string[]
  keepsQueries: boolean
}
let own: OwnAddresses = { aliases: [], keepsQueries: false }
export const setOwnAddresses = (addresses: OwnAddresses): void => {
  own = addresses
}

/** The file that an address in a document means; null for one that leads elsewhere. */
export function filePathOf(address: string, document: string): string | null {
  try {
    let url = new URL(address, addressOf(document))
    const alias = own.aliases.find((start) => url.href.startsWith(start))
    if (alias !== undefined) url = new URL(`${FILES_ORIGIN}/${url.href.slice(alias.length)}`)
    if (url.origin !== FILES_ORIGIN) return null
    const path = decodeURIComponent(url.pathname.slice(1))
    const file = path.endsWith('/') || path === '' ? `${path}index.html` : path
    return own.keepsQueries ? file + url.search : file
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
