const DEFINITION = /^ {0,3}\[([^\]\n]+)\]:[ \t]*<?([^\s>]+)>?[^\n]*$/gm
const REFERENCE = /!\[([^\]\n]*)\](?:\[([^\]\n]*)\])?(?!\()/g
const labelOf = (text: string) => text.trim().toLowerCase().replace(/\s+/g, ' ')

/** "![Logo][logo]" becomes "![Logo](logo.png)": a picture is then one node, wherever its address stood. */
export function inlineWispReadmeReferenceImages(markdown: string): string {
  const addresses = new Map<string, string>()
  for (const [, label = '', address = ''] of markdown.matchAll(DEFINITION))
    if (!addresses.has(labelOf(label))) addresses.set(labelOf(label), address)
  if (addresses.size === 0) return markdown
  return markdown.replace(REFERENCE, (whole, text: string, label?: string) => {
    const address = addresses.get(labelOf(label || text))
    return address ? `![${text}](${address})` : whole
  })
}

/** The key under which a picture came with the readme: its path from the readme's folder. Null for one that lies elsewhere. */
export function resolveWispReadmeAssetPath(readmePath: string, address: string): string | null {
  if (/^(?:[a-z][a-z0-9+.-]*:|\/\/|#)/i.test(address) || address.includes('\\')) return null
  const folder = readmePath.slice(0, readmePath.lastIndexOf('/') + 1)
  let path: string
  try {
    path = decodeURIComponent(address.split(/[?#]/, 1)[0] ?? '')
  } catch {
    return null
  }
  if (path.startsWith('/')) {
    if (!path.startsWith(`/${folder}`)) return null
    path = path.slice(folder.length + 1)
  }
  const parts: string[] = []
  for (const part of path.split('/')) {
    if (part === '..' && parts.pop() === undefined) return null
    if (part !== '' && part !== '.' && part !== '..') parts.push(part)
  }
  return parts.join('/') || null
}
