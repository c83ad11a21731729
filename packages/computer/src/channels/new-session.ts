/*
 * Creates sessions and keeps the preferences that a new one starts from. The preferences live in
 * the store under three kinds of key: the choice for each agent, one worktree switch, and a branch
 * for each base repository. What the apply handlers write there, the get handlers read back, the
 * agent's choice laid over the defaults from models. Changes to the agent's choice and to the
 * branch are also pushed; the switch is only stored.
 */
import { rowAgentKind } from 'tamber-shared/agent-kind'
import { HOST, type WorktreeBranchPref } from 'tamber-shared/channels'
import type { NewSessionDefaults } from 'tamber-shared/records'
import { isAgentKind } from '../models/agent-names.ts'
import { NEVER_SIGNED_IN } from '../models/sign-ins.ts'
import { invalidRequest, unknownId } from '../refusal.ts'
import { fields, text, texts } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'
import { fastModeOf, permissionModeOf } from './session-runtime.ts'

/**
 * One to 128 letters, digits, underscores or hyphens.
 */
const SESSION_ID = /^[A-Za-z0-9_-]{1,128}$/

export const newSessionChannels: ChannelGroup = (desktop) => {
  const { store, sessions, files, models, push } = desktop
  const branchPref = (baseRepo: string) => store.value<WorktreeBranchPref | null>(`branch ${baseRepo}`, null)
  return [
    serve(HOST.createSession, async ([request]) => {
      const { id, agentKind, workspaceKind, workingDir, ...more } = fields(request)
      if (id !== undefined && !SESSION_ID.test(text(id, 'id'))) throw invalidRequest('id is no session id')
      if (!isAgentKind(agentKind)) throw invalidRequest('Unknown agent')
      const known = typeof id === 'string' ? store.session(id) : null
      // A dialogue works in the root even if a folder was named, and so does a request without a
      // folder.
      const folder = workspaceKind === 'dialogue' || !workingDir ? files.root : text(workingDir, 'workingDir')
      const path = await files.inside(folder)
      // Skipped for a session that exists already, so a repeated request is still answered after
      // its folder has gone.
      if (!known && !(await files.isFolder(path))) throw invalidRequest('This folder does not exist')
      // The answer may have been lost: the same id is the same session.
      const session =
        known ??
        sessions.create({
          ...(typeof id === 'string' && { id }),
          agentKind: rowAgentKind(agentKind),
          workspaceKind: workspaceKind === 'dialogue' ? 'dialogue' : 'project',
          workingDir: path,
          projectDir: workspaceKind === 'dialogue' ? null : path,
          model: more.model ? text(more.model, 'model') : models.newTaskDefault(agentKind)?.model.id,
          providerId: more.providerId ?? null,
          ...(more.effort !== undefined && { effort: text(more.effort, 'effort') }),
          ...(more.permissionMode !== undefined && { permissionMode: permissionModeOf(more.permissionMode) }),
          ...(more.fastMode !== undefined && { fastMode: fastModeOf(more.fastMode) }),
          ...(more.extraDirs !== undefined && { extraDirs: texts(more.extraDirs, 'extraDirs') }),
        })
      // A repeated id can also lead to a session that was deleted since, and that one is not
      // handed out again.
      if (session.status === 'deleted') throw unknownId('session')
      // The folder is the session's own, which for a known session may differ from the one
      // requested; agentKind is the requested one.
      return { sessionId: session.id, agentKind, workDir: session.workingDir, workingDir: session.workingDir }
    }),

    serve(HOST.getNewTamberDefaults, ([agentKind]) => {
      if (!isAgentKind(agentKind)) throw invalidRequest('Unknown agent')
      const { provider, model } = models.newTaskDefault(agentKind) ?? {}
      // Before anybody has signed in, the computer takes what there is: that is nobody's choice.
      const providerId = store.value(NEVER_SIGNED_IN, false) ? null : (provider?.id ?? null)
      // These are only the defaults. What the user chose is spread over them below, and even a
      // stored providerId of null replaces the one found here.
      const settings = { model: model?.id, providerId, effort: model?.defaultEffort }
      const chosen = store.value<NewSessionDefaults>(`new session ${agentKind}`, {})
      const worktreeEnabled = store.value('new worktree', false)
      // Until something is stored, modelChosenByUser stays false; a stored choice overrides it
      // with true. The last two fields come after the choice, so it cannot change them.
      return { ...settings, modelChosenByUser: false, ...chosen, settled: true, worktreeEnabled }
    }),
    serve(HOST.applyNewTamberDraftPref, ([pref]) => {
      const { agent, modelId, providerId, effort } = fields(pref)
      if (!isAgentKind(agent)) throw invalidRequest('Unknown agent')
      // Fields that were not sent are left out instead of set to undefined, which could cover the
      // defaults when the choice is spread over them.
      const chosen = { ...(modelId !== undefined && { model: modelId }), ...(effort !== undefined && { effort }) }
      // Replaces the earlier choice as a whole: sending only a model forgets an effort chosen
      // before.
      store.setValue(`new session ${agent}`, { ...chosen, providerId: providerId ?? null, modelChosenByUser: true })
      push('tamber:new-tamber-draft:changed', { agent })
    }),
    serve(HOST.applyNewTamberWorktreePref, ([enabled]) => {
      store.setValue('new worktree', enabled === true)
      return { enabled: enabled === true }
    }),
    serve(HOST.getNewTamberWorktreeBranchPref, ([baseRepo]) => branchPref(text(baseRepo, 'baseRepo'))),
    serve(HOST.applyNewTamberWorktreeBranchPref, ([baseRepo, sourceBranch]) => {
      const repo = text(baseRepo, 'baseRepo')
      // Counts up for each repository on its own, from 1 for the first choice, even if the same
      // branch is chosen again.
      const revision = (branchPref(repo)?.revision ?? 0) + 1
      const pref = { baseRepo: repo, sourceBranch: text(sourceBranch, 'sourceBranch'), revision }
      // Stored before the push, so that whoever reads the preference on hearing of it gets the new
      // one.
      store.setValue(`branch ${repo}`, pref)
      push('tamber:new-tamber-worktree-branch:changed', pref)
      return pref
    }),
  ]
}
