import {
  BRUME_PREDEFINED_WORKER_ROLES,
  BRUME_WORKER_LABEL_MAX_LENGTH,
  BRUME_WORKER_ROLE_MAX_LENGTH,
  type BrumeTeamWorker,
} from './team.ts'

/** How the workers of a team are called, and told apart. */

export type Normalized = { ok: true; value: string } | { ok: false; message: string }
const MAX_BASE_LENGTH = 24
const MAX_SUFFIX = 999

export function normalizeBrumeWorkerLabel(text: string): Normalized {
  const label = text.trim()
  if (!label) return { ok: false, message: 'label required' }
  if (label.length > BRUME_WORKER_LABEL_MAX_LENGTH) return { ok: false, message: 'label must be 1-32 chars' }
  return /^[A-Za-z0-9_-]+$/.test(label)
    ? { ok: true, value: label.toLowerCase() }
    : { ok: false, message: 'label may only contain letters, numbers, hyphens and underscores' }
}

export function normalizeBrumeWorkerRole(text: string): Normalized {
  const role = text.trim()
  if (!role) return { ok: false, message: 'role required' }
  return role.length > BRUME_WORKER_ROLE_MAX_LENGTH
    ? { ok: false, message: 'role must be 1-32 chars' }
    : { ok: true, value: role }
}

/** A label made of the role that none of the others has. */
export function createWorkerLabel(role: string, takenLabels: Iterable<string>, now = Date.now()): string {
  const words = role
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
  const base = words.replace(/^-+|-+$/g, '').slice(0, MAX_BASE_LENGTH) || 'worker'
  const taken = new Set(Array.from(takenLabels, (label) => label.toLowerCase()))
  if (!taken.has(base)) return base
  for (let count = 2; count <= MAX_SUFFIX; count++) {
    const suffix = `-${count}`
    const candidate = base.slice(0, BRUME_WORKER_LABEL_MAX_LENGTH - suffix.length) + suffix
    if (!taken.has(candidate)) return candidate
  }
  return `${base.slice(0, 27)}-${now.toString(36).slice(-4)}`
}

/** A built-in role by its own name or by the one that the user's language gives it; anything else as typed. */
export function resolveBrumeWorkerRoleName(input: string, displayName: (role: string) => string): string {
  const typed = input.trim()
  const wanted = typed.toLowerCase()
  const names = (role: string) => [role, displayName(role).trim().toLowerCase()]
  return BRUME_PREDEFINED_WORKER_ROLES.find((role) => names(role).includes(wanted)) ?? typed
}

/** What the user has written survives a change of role. */
export function brumeWorkerTaskAfterRoleChange(task: string, previousDefault: string, nextDefault: string): string {
  return !task.trim() || task === previousDefault ? nextDefault : task
}

export function brumeWorkerSessionTitle(role: string, label: string): string {
  const isSame = role.trim().toLowerCase() === label.trim().toLowerCase()
  return ['Worker', role, ...(isSame ? [] : [label])].join(' · ')
}

export const shouldShowWorkerLabel = (role: string, label: string | null): label is string =>
  Boolean(label) && label !== role
export const brumeWorkerDisplayName = ({ role, label }: Pick<BrumeTeamWorker, 'role' | 'label'>): string =>
  shouldShowWorkerLabel(role, label) ? `${role} #${label}` : role

/** The lead's own next message isn't in its history yet: the worker is told what it is. */
export function buildDraftWorkerInitialTask(task: string, pendingLeadInput?: string): string | undefined {
  const own = task.trim()
  const pending = pendingLeadInput?.trim()
  if (!own || !pending) return own || undefined
  return [
    own,
    '',
    'Pending Lead input:',
    'The Lead has not sent this input yet, so it is not available in Lead session history. Use it only as context for the Worker task above; do not treat it as a replacement task.',
    pending,
  ].join('\n')
}
