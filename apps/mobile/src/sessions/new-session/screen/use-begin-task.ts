/*
 * Turns the composed draft into a task, with or without a first message. Both ways go through
 * `run`, which lets one start happen at a time, then wait for the choices to settle, look for an
 * obstacle, create the session and record it in `begun`. An effect opens the task from there once
 * the screen is focused. A message is stored before it is sent, so a computer that is away leaves
 * a record to try again. The latest options are read from a ref, since they change while a start
 * is waiting.
 */
import { useIsFocused, useRouter } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { useLatestDeviceLink } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { sleep } from '@/lib/clock'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { playHaptic } from '@/ui/play-haptic'
import type { ComposerAttachments } from '../../composer/attachments/use-composer-attachments'
import { type ComposerDocument, composerDocumentProjectedText } from '../../composer/document/composer-document'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import { mobileDurableOutbox as outbox } from '../../outbox/records/mobile-outbox'
import { createTeamHost } from '../../team/actions/team-host'
import type { BrumeWorkerForm } from '../../team/actions/worker-fields'
import { startTeamOfTask } from '../../team/start/start-team'
import { type CreationRecord, changeCreation, failedCreation } from '../creation/creation-records'
import { createEmptySession, startNewSessionCreation } from '../creation/session-creations'
import { persistNewSessionCreationDraft } from '../creation/submit-draft'
import { validateNewSessionDraft } from '../draft/new-session-draft'
import { isAgentSignedOut, isModelGone } from '../runtime/choose-runtime'
import type { WorktreeChoice } from '../worktrees/use-worktree-choice'
import { worktreeEligibilityCaptionKey } from '../worktrees/worktree-rules'
import type { NewSessionChoices } from './use-new-session-choices'

interface Options {
  scope: string
  draft: SessionDraft
  attachments: ComposerAttachments
  choices: NewSessionChoices
  worktree: WorktreeChoice
  recovering: CreationRecord | null
  setNotice: (text: string | null) => void
  onKept: (record: CreationRecord) => void
  /** The model is no longer to be had: the user picks another one. */
  onModelGone: () => void
}

/** So long a computer that has just been asked gets to name its models, or to look at the folder. */
const MOST_WAIT_MS = 10_000
/**
 * With 10,000 ms as the limit and 100 ms between looks, a wait makes about a hundred looks at
 * most.
 */
const LOOK_AGAIN_MS = 100

/** Begins the task: its first message is on the disk before this screen lets go of it. */
export function useBeginTask(options: Options) {
  const { t } = useTranslation()
  const router = useRouter()
  const isFocused = useIsFocused()
  const getLink = useLatestDeviceLink()
  const latest = useRef(options)
  // Written on every render. The functions below live across several renders, and the options they
  // closed over would be out of date after a wait.
  latest.current = options
  // A ref, because the state only changes with the next render: two quick presses would both still
  // see it as idle.
  const isBusy = useRef(false)
  const [state, setState] = useState<{ startedAt: number; phase: string } | null>(null)
  // Kept as state so that the effect can wait for focus; navigating directly would pull back a
  // user who has left the screen.
  const [begun, setBegun] = useState<{ sessionId: string; deviceId: string; deviceName: string } | null>(null)
  // Whoever has gone elsewhere meanwhile stays there, and finds the task in this place on coming back.
  useEffect(() => {
    // Replaces the form instead of stacking the task on it, so going back does not lead to a
    // composer already sent.
    if (begun && isFocused) router.replace({ pathname: '/sessions/[sessionId]', params: begun })
  }, [begun, isFocused, router])

  /** Until all that the task needs to know is known, or will not be. */
  async function whenSettled(): Promise<void> {
    const end = Date.now() + MOST_WAIT_MS
    const isOpen = () => {
      const { choices, worktree } = latest.current
      return !choices.isSettled || worktree.isSettling
    }
    // Ends when everything is settled, when the computer is known to be away, or when time is up.
    // It does not say which, so the callers check for obstacles afterwards.
    while (isOpen() && isWithinReach() !== false && Date.now() < end) await sleep(LOOK_AGAIN_MS)
  }
  // Has three outcomes. Undefined means that nothing can be said, because the link is not online
  // or no computer is chosen, so callers compare with false and do not treat undefined as away.
  const isWithinReach = () => {
    const { device } = latest.current.choices
    return getLink().status === 'online' && device ? getLink().getPresenceAvailability(device.deviceId) : undefined
  }

  /** Why the task cannot begin like this. */
  function obstacle(written: { text: string; attachmentCount: number } | null): string | null {
    // The first reason found is the one shown, so the order counts: computer, sign-in, model, the
    // rest of the draft, then the worktree.
    const { choices, worktree } = latest.current
    const { draft, known, device } = choices
    if (!device) return t('session.new.selectDeviceError')
    if (isAgentSignedOut(known, draft))
      return t('session.row.authGateHint', { agent: mobileAgentLabel(draft.agentKind) })
    if (isModelGone(known, draft)) return t('session.common.modelHiddenReselect', { model: draft.model })
    // An empty start passes null. The dash fills the place of the message, so that validation
    // judges the other fields and does not object to missing text.
    const firstMessage = written ? written.text : '-'
    const invalid = validateNewSessionDraft({ ...draft, firstMessage }, written ?? {})
    // When the computer is away, that is the more useful reason, as the missing details would have
    // come from it.
    if (invalid && isWithinReach() === false) return awayText()
    // Without a model, the agent's own error explains more than the general message. With a model
    // chosen, the validation text is used.
    if (invalid) return (!draft.model && choices.agentError) || invalid
    if (worktree.isSavingBranch) return t('session.new.worktreeBranchSaving')
    // An undecided worktree stops the start even after the wait has run out; the caption then
    // names its state.
    if (!worktree.isUndecided) return null
    return isWithinReach() === false
      ? awayText()
      : t(worktreeEligibilityCaptionKey(worktree.eligibility) ?? 'session.new.worktreeRecovering')
  }
  function explain(found: string | null): void {
    const { choices, setNotice, onModelGone } = latest.current
    setNotice(found)
    // The picker is opened only after a failed check, and a null `found` just clears the notice.
    if (found && isModelGone(choices.known, choices.draft)) onModelGone()
  }
  const awayText = () => t('session.new.computerAway', { name: latest.current.choices.device?.name ?? '' })
  const host = (firstMessage?: string) => {
    const { openLink, invoke } = getLink()
    const { transport, device } = latest.current.choices
    // The team is started without being awaited, so the task itself does not wait for it.
    // `firstMessage` is undefined for an empty start.
    const startTeam = (sessionId: string, team: BrumeWorkerForm) => {
      const place = { deviceId: device?.deviceId ?? '', sessionId }
      void startTeamOfTask(createTeamHost(place.deviceId, transport, invoke), place, team, firstMessage)
    }
    return { openLink, transport, startTeam }
  }

  async function submit(document: ComposerDocument): Promise<void> {
    const { scope, draft, attachments, choices, worktree, recovering, onKept, setNotice } = latest.current
    const found = obstacle({ text: composerDocumentProjectedText(document), attachmentCount: attachments.count })
    // Nothing has been cleared or claimed up to here, so a refused draft stays as it was.
    if (found || !choices.device) return explain(found)
    setNotice(null)
    const { deviceId, name: deviceName } = choices.device
    const order = { deviceId, deviceName, draft: choices.draft, planMode: choices.planMode, worktree: worktree.plan }
    // The field is emptied before the message is stored; if storing fails, the catch below puts
    // the same document back.
    draft.clearSent()
    let record: CreationRecord
    try {
      record = await persistNewSessionCreationDraft({
        ...order,
        scope,
        document,
        attachments: attachments.claim(),
        recovering,
      })
    } catch (error) {
      draft.putBack(document)
      return setNotice(humanizeRemoteError(error))
    }
    // The record is on disk by now, so it is marked as failed and handed to the form to go on
    // from. The task is not opened.
    if (isWithinReach() === false) {
      // It would come straight back: it stays, and says why.
      onKept(await changeCreation(outbox, record, (stored) => failedCreation(stored, awayText())))
      return
    }
    // Not awaited: the task opens at once, and the stored record carries the message meanwhile.
    void startNewSessionCreation(record, host(composerDocumentProjectedText(document)))
    openTask(record.item.sessionId)
  }
  function openTask(sessionId: string): void {
    const { device } = latest.current.choices
    setBegun({ sessionId, deviceId: device?.deviceId ?? '', deviceName: device?.name ?? '' })
  }

  // Errors thrown by the work end as a notice, and the lock and progress are cleared on success
  // and failure alike. A second call while one is running returns without doing anything.
  async function run(work: () => Promise<void>): Promise<void> {
    if (isBusy.current) return
    isBusy.current = true
    // The computer that the user sees now, whichever ones come and go meanwhile.
    latest.current.choices.settleComputer()
    setState({ startedAt: Date.now(), phase: 'preparing' })
    try {
      await work()
    } catch (error) {
      latest.current.setNotice(humanizeRemoteError(error))
    } finally {
      isBusy.current = false
      setState(null)
    }
  }

  return {
    startedAt: state?.startedAt ?? null,
    phase: state?.phase ?? 'preparing',
    send: () =>
      run(async () => {
        const { draft } = latest.current
        playHaptic('commit')
        // The stored text goes only once the outbox has the message.
        const resume = draft.hold()
        // `resume` must run on every way out, also after an obstacle or an error, or the draft
        // would stay on hold.
        try {
          await whenSettled()
          // Read only after the wait, so the latest text is taken. The field is flushed if it is
          // mounted; otherwise the stored draft is used.
          await submit(await (draft.field.current?.flushDocument() ?? draft.current()))
        } finally {
          resume()
        }
      }),
    /** The task without its first message. */
    beginEmpty: () =>
      run(async () => {
        await whenSettled()
        const { choices, worktree, setNotice } = latest.current
        const found = obstacle(null)
        if (found || !choices.device) return explain(found)
        // No message exists that could be kept for later, so unlike in `submit` an absent computer
        // only gives a notice.
        if (isWithinReach() === false) return setNotice(awayText())
        // Sets a new start time too, so the time spent waiting for the choices does not count
        // towards connecting.
        setState({ startedAt: Date.now(), phase: 'connecting' })
        const { deviceId, name: deviceName } = choices.device
        const plan = { deviceId, deviceName, draft: choices.draft, ...(worktree.plan && { worktree: worktree.plan }) }
        // This one is awaited, because the session id to open comes from the call. If it fails,
        // `run` shows the error and the form stays.
        openTask(await createEmptySession(plan, host()))
      }),
  }
}
