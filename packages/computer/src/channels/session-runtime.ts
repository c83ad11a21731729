/*
 * Sets the agent, model, effort, speed, rights and extra folders of a session. Most handlers check
 * their values and go through `change`, which patches the session and stamps its time. Switching
 * the agent takes more: the model must be on offer where the agent is to run, and the switch waits
 * as an intent on the session while a turn is running.
 */
import { HOST, type PermissionMode } from 'tamber-shared/channels'
import type { AgentSwitchIntent, SessionPatch } from 'tamber-shared/records'
import { isAgentKind } from '../models/agent-names.ts'
import { invalidRequest, Refusal } from '../refusal.ts'
import { fields, knownSession, oneOf, text, texts } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const PERMISSION_MODES: readonly PermissionMode[] = [
  'ask',
  'default',
  'acceptEdits',
  'plan',
  'auto',
  'bypassPermissions',
]

export function fastModeOf(value: unknown): boolean | 'ultrafast' {
  if (typeof value !== 'boolean' && value !== 'ultrafast')
    throw invalidRequest('fastMode must be a flag or "ultrafast"')
  return value
}
export const permissionModeOf = (value: unknown) => oneOf(value, 'permissionMode', PERMISSION_MODES)

/** With which agent, model and rights a session works. */
export const sessionRuntimeChannels: ChannelGroup = (desktop) => {
  const { store, sessions, agents, models, push } = desktop
  // The values of a patch are checked before this is called, so a bad one changes nothing. `void`
  // drops the result, and callers answer with nothing.
  const change = (id: unknown, patch: SessionPatch) =>
    void sessions.patch(knownSession(desktop, id).id, { ...patch, updatedAt: store.time() })
  const optional = (value: unknown, name: string) => (value === undefined || value === null ? null : text(value, name))
  return [
    serve('tamber:set-model', ([id, model, providerId, , more]) => {
      const { effort, fastMode } = fields(more ?? {}, 'The fifth argument')
      // Only what was sent enters the patch. A providerId of null clears it, while undefined
      // leaves it alone. An effort that is no string is passed over, but a wrong fastMode is
      // refused.
      change(id, {
        model: text(model, 'model'),
        ...(providerId !== undefined && { providerId: optional(providerId, 'providerId') }),
        ...(typeof effort === 'string' && { effort: text(effort, 'effort') }),
        ...(fastMode !== undefined && { fastMode: fastModeOf(fastMode) }),
      })
    }),
    serve(HOST.setEffort, ([id, effort]) => change(id, { effort: text(effort, 'effort') })),
    serve(HOST.setFastMode, ([id, fastMode]) => change(id, { fastMode: fastModeOf(fastMode) })),
    serve(HOST.setPermissionMode, ([id, mode]) => change(id, { permissionMode: permissionModeOf(mode) })),
    serve(HOST.setExtraDirs, async ([id, dirs]) =>
      change(id, { extraDirs: await Promise.all(texts(dirs, 'dirs').map((dir) => desktop.files.inside(dir))) }),
    ),
    serve('tamber:switch-session-agent', ([id, agentKind, model, providerId, effort, fastMode, target]) => {
      const session = knownSession(desktop, id)
      if (!isAgentKind(agentKind)) throw invalidRequest('Unknown agent')
      // No target leaves the device out of the intent; a target with a null device names this
      // computer.
      const moves =
        target === undefined ? {} : { agentDeviceId: optional(fields(target).agentDeviceId, 'agentDeviceId') }
      // The session's present device counts only if no target came. For a session on device A, no
      // target checks the models of A, and a target of null checks those here.
      const elsewhere = moves.agentDeviceId ?? (target === undefined ? (session.agentDeviceId as string | null) : null)
      const place = elsewhere ? models.placeOf(elsewhere) : { providers: models.providers }
      if (!place) throw new Refusal('DEVICE_OFFLINE', 'The computer of this agent is away')
      // A provider with nothing for this agent adds nothing to the offer.
      const offered = place.providers.flatMap((provider) => provider.models[agentKind] ?? [])
      if (!offered.some((known) => known.id === model)) throw invalidRequest('This agent lacks the model')
      // Effort falls back to the session's own, but fastMode goes to false and the provider to
      // null, so neither carries over from the old agent.
      const chosen = {
        model: text(model, 'model'),
        providerId: optional(providerId, 'providerId'),
        effort: optional(effort, 'effort') ?? session.effort,
        fastMode: fastMode === undefined || fastMode === null ? false : fastModeOf(fastMode),
        ...moves,
      }
      // A turn ends with the agent that began it.
      const deferred = agents.isRunning(session.id)
      // Only a place found through placeOf can have a name; the local one is built with providers
      // alone.
      const intent = {
        ...{ targetAgentKind: agentKind, ...chosen },
        ...('name' in place && { toAgentDeviceName: place.name }),
      }
      // The stored intent is what getSessionAgentSwitchIntent hands out. The answer tells the
      // phone which of the two ways was taken.
      if (deferred) change(id, { agentSwitchIntent: intent })
      else sessions.switchAgent(session, intent)
      return { deferred }
    }),
    serve(
      HOST.getSessionAgentSwitchIntent,
      ([id]) => (knownSession(desktop, id).agentSwitchIntent as AgentSwitchIntent | undefined) ?? null,
    ),
    serve(HOST.applySessionModelPref, ([pref]) => push('tamber:session-model-pref:changed', fields(pref))),
  ]
}
