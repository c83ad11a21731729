const SCHEME_PREFIX = /^[a-z][\w+.-]*:\/\//i

/** An app link as the path that begins with its host; a bare path stays as it is. */
export function withoutScheme(text: string): string {
  return text.replace(SCHEME_PREFIX, '/')
}
export function hasScheme(text: string): boolean {
  return SCHEME_PREFIX.test(text)
}
export function withLeadingSlash(text: string): string {
  return text.startsWith('/') ? text : `/${text}`
}
/** The bare path, without query, hash and trailing slashes. */
export function routePathOf(text: string): string {
  const path = withoutScheme(text).split('?')[0]?.split('#')[0] ?? ''
  return path.replace(/^\/+/, '/').replace(/\/+$/, '') || '/'
}
