/*
 * Gives a group screen its commands together with the state that shows their progress and failure.
 * Each command reads the chat from its store when it starts, so it works on the current state
 * rather than that of the last render. Stopping and plan commands go through run, which turns a
 * failure into the error sentence. Sending sets that sentence too but also rejects, and hiding the
 * group reports by an alert.
 */
import { useRef, useState } from 'react'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import { CodedError } from '@/lib/coded-error'
import type { UnknownRecord } from '@/lib/read-record'
import { createStore, type ReadableStore, type Store } from '@/lib/store'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { showAlert } from '@/platform/device/alerts'
import { showConfirm } from '@/ui/sheets/confirm'
import type { BotGroupSendInput } from '../composer/bot-group-composer'
import { botGroupActionErrorText } from '../records/group-errors'
import type { BotGroupChat } from '../server-group/bot-group-chat'

interface ActionsOptions {
  chat: ReadableStore<BotGroupChat>
  quoted: Store<BotGroupMessage | null>
  isInThread: boolean
  leaveScreen(): void
}

/** What the user does in a group, each thing once at a time, and a sentence when it fails. */
export function useGroupActions({ chat, quoted, isInThread, leaveScreen }: ActionsOptions) {
  const { t } = useTranslation()
  const [error, setError] = useState<string | null>(null)
  const [planCommand] = useState(() => createStore<string | null>(null))
  const [isStopping, setStopping] = useState(false)
  // A ref changes at once, while isStopping changes only with the next render. A second tap in
  // between is held back by the ref; the state is for display.
  const stopping = useRef(false)
  const hiding = useRef(false)
  const report = useSteadyCallback((failure: unknown, fallbackKey: string) =>
    setError(botGroupActionErrorText(t, failure, fallbackKey)),
  )
  // Resolves to false instead of rejecting, so callers reach the lines after it and can reset
  // their flags without a finally.
  const run = useSteadyCallback(async (work: () => Promise<unknown>, fallbackKey: string): Promise<boolean> => {
    setError(null)
    try {
      await work()
      return true
    } catch (failure) {
      report(failure, fallbackKey)
      return false
    }
  })

  const send = useSteadyCallback(async (input: BotGroupSendInput) => {
    const { act, state } = chat.get()
    const { text, mentions, clientId, division, alsoSendToMain, attachments } = input
    // Kept from before the wait, to be compared with the quote that stands there once the message
    // is sent.
    const quote = quoted.get()
    setError(null)
    try {
      // Thrown inside the try, so calling all bots in a group that isn't ready or lacks support
      // ends like a refused send.
      const canCallAllBots = state.kind === 'ready' && state.group.supportsMentionAudiences
      if (mentions.allBots && !canCallAllBots) throw new CodedError('ALL_BOTS_MENTION_DISABLED')
      await act('send', {
        ...{ text, mentions, clientId },
        ...(quote && { quote: { messageId: quote.id } }),
        ...(isInThread && alsoSendToMain && { alsoSendToMain: true }),
        ...(division && { division: true }),
        ...(attachments.length > 0 && { attachments }),
      })
    } catch (failure) {
      report(failure, 'groupChat.composer.sendFailed')
      // Passed on so that the caller learns that the message did not go out; it also skips the
      // line that clears the quote.
      throw failure
    }
    // If the user chose another quote while this message was on its way, that one stays.
    if (quoted.get() === quote) quoted.set(null)
  })

  const stop = useSteadyCallback(async (scope?: 'all') => {
    if (stopping.current) return
    stopping.current = true
    setStopping(true)
    await run(() => chat.get().act('stop', scope && { scope }), 'groupChat.composer.stopFailed')
    stopping.current = false
    setStopping(false)
  })

  const runPlanCommand = useSteadyCallback(async (command: string, planId: string, input?: UnknownRecord) => {
    const { state, act } = chat.get()
    // One command at a time for all plans of the screen: a second one is dropped without an error
    // until the first has ended.
    if (planCommand.get() || state.kind !== 'ready') return
    const plan = state.group.plans?.find(({ id }) => id === planId)
    planCommand.set(command)
    // Taken from the plan as the phone knows it now; without a known revision the field is left
    // out. Fields of input are spread last and win over those before them.
    const expectedRevision = plan?.revision
    await run(
      () => act(`plan-${command}`, { planId, ...(expectedRevision !== undefined && { expectedRevision }), ...input }),
      'groupChat.plan.commandFailed',
    )
    planCommand.set(null)
  })

  /** Takes the group out of the user's list; it comes back with the next message. */
  const removeFromList = useSteadyCallback(async () => {
    if (hiding.current) return
    hiding.current = true
    try {
      const isSure = await showConfirm({
        title: t('groupChat.lifecycle.hide'),
        message: t('groupChat.lifecycle.hideNote'),
        cancelLabel: t('devices.common.cancel'),
        confirmLabel: t('groupChat.lifecycle.hide'),
        destructive: true,
      })
      // Leaving here still runs the finally block, so the user can ask again after cancelling.
      if (!isSure) return
      await chat.get().act('hide')
      // Comes after the wait, so a refused hide keeps the user on the screen.
      leaveScreen()
    } catch (failure) {
      showAlert({ title: botGroupActionErrorText(t, failure, 'groupChat.lifecycle.failed') })
    } finally {
      hiding.current = false
    }
  })

  return { error, setError, report, send, stop, isStopping, planCommand, runPlanCommand, removeFromList }
}
export type GroupActions = ReturnType<typeof useGroupActions>
