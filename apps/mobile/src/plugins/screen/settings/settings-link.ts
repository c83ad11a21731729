/** Where a link of a settings page leads: onto the net, to the computer itself, or nowhere. */
export function readSettingsLink(link: string): { url: URL; isComputer: boolean } | null {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (link.length > 8_192 || /[\u0000-\u0020\\]/.test(link) || !URL.canParse(link)) return null
  const url = new URL(link)
  if (!/^https?:$/.test(url.protocol) || url.username || url.password) return null
  const host = url.hostname.toLowerCase().replace(/\.$/, '')
  const isComputer =
    ['localhost', '[::1]', '0.0.0.0'].includes(host) || host.endsWith('.localhost') || host.startsWith('127.')
  return { url, isComputer }
}
