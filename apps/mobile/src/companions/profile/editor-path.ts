/** Pages that are read by themselves have ids like "settings:fern/skills/weeding". */
export const settingsPageId = (companionId: string, part: string): string => `settings:${companionId}/${part}`

export const parentPageId = (id: string): string => id.slice(0, Math.max(0, id.lastIndexOf('/'))) || id

export const isNewSkill = (id: string): boolean => id.endsWith('/skills/new')

/** Where "back" leads from such a page: another one of them, or one of the companion's own. */
export function pageAbove(id: string): { editor: string } | { page: string } {
  const parts = id.split('/')
  if (parts.length > 2) return { editor: parentPageId(id) }
  const [, part] = parts
  if (part === 'skills' || part === 'connections') return { page: 'skills' }
  return { page: part === 'models' ? 'settings' : 'home' }
}
