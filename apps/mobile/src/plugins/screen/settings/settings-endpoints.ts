import { matches } from '@/lib/read-record'

const METHODS = ['GET', 'PUT', 'POST', 'DELETE']
const ANY = '[^/]+'
/** What the computer keeps for a plugin, as far as its settings page may reach that. */
const ENDPOINTS = [
  '/kv',
  '/app-context',
  '/(?:agent|media)-models',
  `/secrets(?:/${ANY})?`,
  '/oauth',
  `/oauth/${ANY}/(?:client|default|insufficient-scopes|connect|accounts/${ANY})`,
  `/connections(?:/${ANY}){0,2}`,
  '/wake',
].map((pattern) => new RegExp(`^${pattern}$`))
const CHECK = /^\/secrets\/[a-z][a-z0-9_]{0,31}\/check$/
const HERE = 'https://settings.invalid'

/** Written as it will be understood: a path with ".." or a fragment means something else than it says. */
function plainPath(path: string): string | null {
  if (!path.startsWith('/') || path.startsWith('//') || !URL.canParse(path, HERE)) return null
  const url = new URL(path, HERE)
  return url.origin === HERE && url.hash === '' && path === url.pathname + url.search ? url.pathname : null
}

export function isPluginSettingsFetch(path: string, method: string): boolean {
  const plain = plainPath(path)
  if (plain === null || !METHODS.includes(method)) return false
  // A page may set and test a secret, and never read one.
  if (method === 'GET' && plain.startsWith('/secrets/')) return false
  if (CHECK.test(plain)) return method === 'POST'
  return ENDPOINTS.some((endpoint) => endpoint.test(plain))
}

/** Begins a sign-in, for which the computer needs the phone. */
export const isConnectPath = (path: string, method: string): boolean =>
  method === 'POST' && matches(/^\/oauth\/[^/]+\/connect$/, plainPath(path))
