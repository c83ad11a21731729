/** The routes that leave room for the list where the window has two panes. */
const BESIDE = new Set([
  'sessions/[sessionId]',
  'sessions/new',
  'companions/groups/[groupId]',
  'companions/cloud/[actorId]',
])

/** Where the home list is on a route: the screen itself, beside the one in front, or out of sight. */
export function residentListPlace(segments: readonly string[], persistent: boolean): 'home' | 'beside' | 'hidden' {
  const [first = 'index', second = 'index'] = segments
  if (first === 'index' || (first === 'devices' && second === 'index')) return 'home'
  return persistent && BESIDE.has(segments.join('/')) ? 'beside' : 'hidden'
}
