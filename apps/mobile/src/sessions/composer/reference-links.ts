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
    const text = decodeURIComponent(part)
    return text !== '' && text.length <= maxLength ? text : null
  } catch {
    return null
  }
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters that an id may not hold
const NOT_IN_IDS = /[\u0000-\u001f\u007f\u2028\u2029/]/

export function parseTodoReferenceHref(href: string): { botId: string; todoId: string } | null {
  const remainder = remainderOf(href, 'bot-todo')
  if (remainder === null || remainder.length > 512 || /[?#]/.test(remainder)) return null
  const [botId, todoId, ...more] = remainder.split('/').map((part) => decoded(part, 128))
  if (!botId || !todoId || more.length > 0 || NOT_IN_IDS.test(botId) || NOT_IN_IDS.test(todoId)) return null
  return { botId, todoId }
}

export function parseProjectDeepLinkUrl(href: string): { workingDir: string } | null {
  const path = remainderOf(href, 'project')?.split('#', 1)[0]?.split('?', 1)[0]
  const workingDir = path && decoded(path.replace(/(?<!\/)\/+$/, ''))
  return workingDir ? { workingDir } : null
}
