/*
 * Connects the channels for teams of agents to the desktop's teams and to two records in the
 * store, one of worker roles and one of worker defaults. Calls about a lead first turn the session
 * id into a known session and then pass its id on. Applying a role change goes through remember,
 * which may update both records; getWorkerRoles reads them back.
 */
import { HOST } from 'tamber-shared/channels'
import { DEFAULT_BRUME_COLLABORATION_SETTINGS } from 'tamber-shared/team/team'
import {
  type BrumeWorkerRoleEntry,
  type BrumeWorkerRolesMutation,
  parseBrumeWorkerRolesMutation,
  withRememberedBrumeRole,
} from 'tamber-shared/team/worker-roles'
import type { Desktop } from '../desktop.ts'
import { invalidRequest } from '../refusal.ts'
import { fields, knownSession, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const ROLES = 'worker roles'
const DEFAULTS = 'worker defaults'
const { brume } = HOST

/** Agents that lead others. */
export const teamChannels: ChannelGroup = (desktop) => {
  const { teams, store, options } = desktop
  return [
    serve(brume.enable, ([id, given]) => teams.enable(knownSession(desktop, id).id, fields(given))),
    serve(brume.createWorker, ([argument]) => {
      // The lead's id stands inside the request here, not as an argument of its own, and the
      // request is passed on whole.
      const request = fields(argument)
      return teams.create(knownSession(desktop, request.leadSessionId).id, request)
    }),
    serve(brume.archiveWorker, ([id, workerId]) =>
      teams.archive(knownSession(desktop, id).id, text(workerId, 'workerId')),
    ),
    serve(brume.listWorkers, ([id]) => teams.list(knownSession(desktop, id).id)),
    serve(brume.getCollabPolicy, () => ({ collabWorkspaceKind: 'dialogue', effectiveEnabled: true })),
    serve(brume.getCollaborationSettings, () => DEFAULT_BRUME_COLLABORATION_SETTINGS),
    serve(brume.getTeamByWorkerSession, ([id]) => teams.leadOf(text(id, 'The session id'))),
    serve(brume.listExecutionDevices, () => ({
      devices: (options.neighbours?.() ?? []).map(({ deviceId, name, isRunning }) => ({
        ...{ deviceId, name, platform: 'linux', supported: isRunning, supportsAgentDevice: isRunning },
      })),
    })),
    serve(brume.getWorkerRoles, () => ({
      roles: store.value<BrumeWorkerRoleEntry[]>(ROLES, []),
      defaults: store.value<unknown>(DEFAULTS, null),
    })),
    serve(brume.applyWorkerRoles, ([mutation]) => remember(desktop, mutation)),
  ]
}

/**
 * Parses first, so a malformed change touches neither record. The roles are then always written,
 * the defaults only when a role was remembered together with a choice.
 */
function remember({ store, models }: Desktop, value: unknown): void {
  let mutation: BrumeWorkerRolesMutation
  try {
    mutation = parseBrumeWorkerRolesMutation(value)
  } catch (error) {
    // The parser throws a plain error; its message is kept but sent as a refusal of the request.
    throw invalidRequest((error as Error).message)
  }
  store.setValue(ROLES, withRememberedBrumeRole(store.value<BrumeWorkerRoleEntry[]>(ROLES, []), mutation))
  if (mutation.kind === 'forget' || !mutation.choice) return
  const { agent, agentModel, route } = mutation.choice
  const known = store.value<{ agents?: object } | null>(DEFAULTS, null)
  // With no default model for a kind of agent, the kind's own name stands in as the model and the
  // provider is null.
  const firstOf = (kind: 'codex' | 'claude-code' | 'pi') => {
    const found = models.newTaskDefault(kind)
    return { model: found?.model.id ?? kind, effort: '', fast: false, providerId: found?.provider.id ?? null }
  }
  // What was stored earlier comes last and wins, so these first values only fill kinds that have
  // no entry yet.
  const agents = { codex: firstOf('codex'), 'claude-code': firstOf('claude-code'), pi: firstOf('pi'), ...known?.agents }
  // The record is replaced, not merged: only the agents carry over. The chosen agent's model
  // overrides its stored one, while a choice without a route leaves no model from before.
  store.setValue(DEFAULTS, {
    ...{ agent, permission: mutation.permission ?? 'bypassPermissions' },
    agents: { ...agents, ...(agentModel && { [agent]: agentModel }) },
    ...(route && { model: route }),
  })
}
