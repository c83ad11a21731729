/*
 * Turns what a computer remembers of its workers into role entries and creation preferences for
 * the form, and turns a finished form back into the mutation that updates this memory. Built-in
 * roles get their names and starter tasks from the translations, while other roles are shown as
 * they were typed. Where the computer gives no defaults, the shared constants fill in.
 */
import {
  BRUME_PREDEFINED_WORKER_ROLES,
  BRUME_STARTER_TASK_WORKER_ROLES,
  DEFAULT_BRUME_WORKER_AGENT,
  DEFAULT_BRUME_WORKER_EFFORT,
  DEFAULT_BRUME_WORKER_MODELS,
  DEFAULT_BRUME_WORKER_PERMISSION_MODE,
} from 'tamber-shared/team/team'
import { resolveBrumeWorkerRoleName } from 'tamber-shared/team/worker-names'
import {
  BRUME_WORKER_ROLE_TASK_MAX_LENGTH,
  type BrumeWorkerRoleDefaults,
  type BrumeWorkerRoleEntry,
  type BrumeWorkerRolesMutation,
  parseBrumeWorkerRoles,
} from 'tamber-shared/team/worker-roles'
import { i18n } from '@/i18n/i18n'
import type { BrumeWorkerCreationPrefs, BrumeWorkerForm } from '../actions/worker-fields'

const includes = (roles: readonly string[], role: string) => roles.includes(role)
export const isBuiltinBrumeRole = (role: string): boolean => includes(BRUME_PREDEFINED_WORKER_ROLES, role)
export const BUILTIN_BRUME_ROLE_ENTRIES: readonly BrumeWorkerRoleEntry[] = BRUME_PREDEFINED_WORKER_ROLES.map(
  (role) => ({
    role,
  }),
)

export const brumeRoleDisplayName = (role: string): string =>
  isBuiltinBrumeRole(role) ? i18n.t(`session.collab.roles.${role}.name`) : role
/**
 * Only the roles on the starter list have such a text; the others begin with an empty task.
 */
export const brumeRoleStarterTask = (role: string): string =>
  includes(BRUME_STARTER_TASK_WORKER_ROLES, role) ? i18n.t(`session.collab.roles.${role}.task`) : ''
/** What the role did last, or what it usually begins with. */
export const brumeRoleDefaultTask = (role: string, entries: readonly BrumeWorkerRoleEntry[]): string =>
  entries.find((entry) => entry.role === role)?.task ?? brumeRoleStarterTask(role)

/** "Prüferin" is the tester, whatever the language. */
export const resolveBrumeRoleInput = (typed: string): string => resolveBrumeWorkerRoleName(typed, brumeRoleDisplayName)

const defaultChoice = (model: string) => ({
  ...{ model, effort: DEFAULT_BRUME_WORKER_EFFORT, fast: false as const, providerId: null },
})
const defaultBrumeWorkerCreationPrefs = (): BrumeWorkerCreationPrefs => ({
  lastAgent: DEFAULT_BRUME_WORKER_AGENT,
  agents: {
    codex: defaultChoice(DEFAULT_BRUME_WORKER_MODELS.codex),
    'claude-code': defaultChoice(DEFAULT_BRUME_WORKER_MODELS['claude-code']),
    pi: defaultChoice(DEFAULT_BRUME_WORKER_MODELS.pi),
  },
  workerPermissionMode: DEFAULT_BRUME_WORKER_PERMISSION_MODE,
})

export function brumePrefsFromHostDefaults(defaults?: BrumeWorkerRoleDefaults): BrumeWorkerCreationPrefs {
  if (!defaults) return defaultBrumeWorkerCreationPrefs()
  const { agent, permission, agents } = defaults
  // An empty effort counts as not set and becomes the default one, so the form starts with an
  // effort for each agent.
  const choiceOf = (kind: keyof typeof agents) => ({
    ...agents[kind],
    effort: agents[kind].effort || DEFAULT_BRUME_WORKER_EFFORT,
  })
  return {
    lastAgent: agent,
    agents: { codex: choiceOf('codex'), 'claude-code': choiceOf('claude-code'), pi: choiceOf('pi') },
    workerPermissionMode: permission,
  }
}

/** What the computer remembers of the workers made on it, by whichever device. */
export interface BrumeHostMemory {
  entries: BrumeWorkerRoleEntry[]
  prefs: BrumeWorkerCreationPrefs
}
export function parseBrumeHostMemory(value: unknown): BrumeHostMemory {
  const { roles, defaults } = parseBrumeWorkerRoles(value)
  return { entries: roles, prefs: brumePrefsFromHostDefaults(defaults) }
}

/** The roles to choose from: those used last, then the built-in ones. */
export function listedBrumeRoles(entries: readonly BrumeWorkerRoleEntry[], current?: string): string[] {
  // Remembered roles come first and the Set keeps the first occurrence. With "gardener" and
  // "tester" remembered, the built-in "tester" stays second and is not repeated further down. The
  // current role is put in front only when neither list has it.
  const roles = [...entries, ...BUILTIN_BRUME_ROLE_ENTRIES].map(({ role }) => role)
  return [...new Set(current && !roles.includes(current) ? [current, ...roles] : roles)]
}

interface RememberContext {
  /** For a model that was chosen without one. */
  fallbackEffort?: string
  /** The lead works on a server behind its computer, which has models of its own. */
  isLeadElsewhere?: boolean
}

/** What the computer is to remember of a worker that was just made. */
export function brumeRoleRememberMutation(
  form: BrumeWorkerForm,
  role: string,
  { fallbackEffort = DEFAULT_BRUME_WORKER_EFFORT, isLeadElsewhere = false }: RememberContext = {},
): BrumeWorkerRolesMutation {
  const { agent, model, initialTask, permissionMode, executionDeviceId } = form
  // An absent id becomes null, so the strict comparison with null further down covers both forms.
  const agentDeviceId = form.agentDeviceId ?? null
  // True only when the worker runs beside the lead and the lead itself is not elsewhere. Otherwise
  // the model comes from another catalog and must not be remembered as a route.
  const isOnLeadsCatalog = !executionDeviceId && !isLeadElsewhere
  // A task is remembered only if it is not blank, fits the length limit with its outer spaces
  // counted, and differs from the role's starter text in the current language.
  const isOwnTask =
    Boolean(initialTask.trim()) &&
    initialTask.length <= BRUME_WORKER_ROLE_TASK_MAX_LENGTH &&
    initialTask !== brumeRoleStarterTask(role)
  const chosen = model && { model: model.id, fast: model.fast, providerId: model.providerId }
  // Needs a model picked by hand; one that was merely preset gives null. A missing effort is
  // written as an empty string here, without the fallback.
  const route =
    chosen && form.modelSelectionExplicit && isOnLeadsCatalog
      ? { agent, agentDeviceId, ...chosen, effort: model.effort ?? '' }
      : null
  // Optional parts are left out rather than set to undefined. In choice, route is null when the
  // lead's catalog applies but nothing was picked by hand, and absent when another catalog
  // applies. agentModel needs the agent on no other device and no execution device; with effort
  // null and fallbackEffort 'high' it stores 'high', while the route stores an empty effort.
  return {
    ...{ kind: 'remember', role, permission: permissionMode },
    ...(isOwnTask && { task: initialTask }),
    ...(route && { model: route }),
    choice: {
      agent,
      ...(chosen &&
        agentDeviceId === null &&
        !executionDeviceId && { agentModel: { ...chosen, effort: model.effort || fallbackEffort } }),
      ...(isOnLeadsCatalog && { route }),
    },
  }
}
