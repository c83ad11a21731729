/*
 * Turns the app's links into the ids and values they carry, and builds some of those links. Each
 * parser takes the remainder after scheme and path word, limits its length, splits it and only
 * then decodes the parts, so an encoded slash cannot pass for a separator. Whatever does not fit
 * gives null, never an exception or a partial result. The builders encode each part to match this.
 */
import { allDeepLinkSchemes } from '@/auth/brand-identity'

/** What follows the app's scheme and the path word of a link; null for every other link. */
function remainderOf(href: string, word: string): string | null {
  for (const scheme of allDeepLinkSchemes()) {
    const start = `${scheme}://${word}/`
    if (href.startsWith(start)) return href.slice(start.length)
  }
  return null
}

function decoded(part: string, maxLength = Number.POSITIVE_INFINITY): string | null {
  try {
    // Throws on a malformed escape such as '%zz', which the catch turns into null. The limit below
    // applies to the decoded length.
    const text = decodeURIComponent(part)
    return text !== '' && text.length <= maxLength ? text : null
  } catch {
    return null
  }
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters that an id may not hold
const CONTROL = /[\u0000-\u001f\u007f\u2028\u2029]/
/**
 * Meant for decoded text: '%2F' has become a slash by then and is refused.
 */
const isId = (id: string) => !id.includes('/') && !CONTROL.test(id)

export function parseTodoReferenceHref(href: string): { botId: string; todoId: string } | null {
  const remainder = remainderOf(href, 'bot-todo')
  if (remainder === null || remainder.length > 512 || /[?#]/.test(remainder)) return null
  const [botId, todoId, ...more] = remainder.split('/').map((part) => decoded(part, 128))
  // Extra parts count even when they decode to null, so 'a/b/' with its closing slash is refused
  // too.
  if (!botId || !todoId || more.length > 0 || !isId(botId) || !isId(todoId)) return null
  return { botId, todoId }
}

export function parseProjectDeepLinkUrl(href: string): { workingDir: string } | null {
  const path = remainderOf(href, 'project')?.split('#', 1)[0]?.split('?', 1)[0]
  // Closing slashes go before decoding, so encoded ones stay: '%2Fhome%2Fme/' becomes '/home/me'.
  // The lookbehind lets a run of slashes match only from its first one.
  const workingDir = path && decoded(path.replace(/(?<!\/)\/+$/, ''))
  return workingDir ? { workingDir } : null
}

const withoutFragment = (remainder: string) => remainder.split('#', 1)[0] as string

/** The first pair of that name decides, even when it holds nothing of use. */
function queryValue(query: string, name: string, maxLength: number): string | null {
  // Compared in raw form, so an encoded name is not found.
  const pair = query.split('&').find((candidate) => candidate.startsWith(`${name}=`))
  return pair ? decoded(pair.slice(name.length + 1), maxLength) : null
}

export function parseBrowserTabReferenceHref(href: string): { tabId: string; url: string } | null {
  const remainder = remainderOf(href, 'browser-tab')
  if (remainder === null || remainder.length > 5_000) return null
  // The capture group puts everything after the first question mark into the second item:
  // '7?url=a?b' gives '7' and 'url=a?b'.
  const [tab = '', query = ''] = withoutFragment(remainder).split(/\?(.*)/s)
  const tabId = decoded(tab, 256)
  const url = queryValue(query, 'url', 4_096)
  // Only http and https pass, and at least one character must follow the two slashes.
  return tabId && url && /^https?:\/\/[^\s/?#]/i.test(url) ? { tabId, url } : null
}

export function parseDesktopWindowReferenceHref(
  href: string,
): { pid: number; windowId: number; appName: string } | null {
  const remainder = remainderOf(href, 'desktop-window')
  if (remainder === null || remainder.length > 1_000) return null
  // Without a match the parts are undefined and their numbers NaN, which the check for safe
  // integers refuses.
  const [, pid, windowId, query = ''] = /^(\d+)\/(\d+)\?(.*)$/s.exec(withoutFragment(remainder)) ?? []
  const numbers = { pid: Number(pid), windowId: Number(windowId) }
  const appName = queryValue(query, 'app', 200)
  // A window number of 0 is allowed, a process number of 0 is not.
  const isWindow = Object.values(numbers).every(Number.isSafeInteger) && numbers.pid > 0
  return isWindow && appName ? { ...numbers, appName } : null
}

export function parsePluginResourceReferenceHref(
  href: string,
): { wispId: string; tool: string; resourceId: string } | null {
  const remainder = remainderOf(href, 'plugin-resource')
  if (remainder === null || remainder.length > 1_500 || /[?#]/.test(remainder)) return null
  const [wispId, tool, resourceId, ...more] = remainder.split('/').map((part) => decoded(part, 256))
  if (!wispId || !tool || !resourceId || more.length > 0) return null
  const isNamed = /^[a-z0-9][a-z0-9-]{0,31}$/.test(wispId) && /^[a-z][a-z0-9_-]{0,63}$/.test(tool)
  // Unlike the other ids, a resource id may hold slashes: 'a%2F%29' is read as 'a/)'.
  return isNamed && !CONTROL.test(resourceId) ? { wispId, tool, resourceId } : null
}

export function parseBotReferenceHref(href: string): { botId: string } | null {
  const remainder = remainderOf(href, 'bot')
  // The limit of 256 is for the encoded form, the 128 below for the decoded one, since an escape
  // takes several characters.
  if (remainder === null || remainder.length > 256 || /[/?#]/.test(remainder)) return null
  const botId = decoded(remainder, 128)
  return botId && isId(botId) ? { botId } : null
}

// Links are written with the app's own scheme; readers know the older ones too.
const link = (word: string, parts: string[]) => `${allDeepLinkSchemes()[0]}://${word}/${parts.join('/')}`

/**
 * Ids are encoded but not checked: one with a slash still gives a link, which the parser then
 * refuses.
 */
export const buildTodoReferenceHref = (botId: string, todoId: string): string =>
  link('bot-todo', [botId, todoId].map(encodeURIComponent))
export const buildBotReferenceHref = (botId: string): string => link('bot', [encodeURIComponent(botId)])

/** Encodes what Markdown would take for its own, too. */
const encodeForMarkdown = (part: string) =>
  encodeURIComponent(part).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)

/**
 * The id "a/(b)'s!" is written as 'a%2F%28b%29%27s%21', so its brackets cannot end a Markdown link
 * early.
 */
export const buildPluginResourceReferenceHref = (of: { wispId: string; tool: string; resourceId: string }): string =>
  link('plugin-resource', [of.wispId, of.tool, of.resourceId].map(encodeForMarkdown))
