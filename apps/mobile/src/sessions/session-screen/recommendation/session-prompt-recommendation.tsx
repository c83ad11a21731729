/*
 * Feeds the state of session, connection and composer into a `NextPrompt` and shows its suggestion
 * as a card. Each relevant change goes in through an effect; the answer comes back through the
 * suggestion store and is checked once more against the current render. A press puts the prompt
 * into the draft with focus and does not send it.
 */
import { useEffect, useMemo, useState } from 'react'
import { View } from 'react-native'
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { readName, readNumber } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { spacing } from '@/theme/tokens'
import { isDictating } from '@/voice/dictation'
import { textComposerDocument } from '../../composer/document/composer-document'
import { canConnectOutboxPeer } from '../../outbox/delivery/outbox-sessions'
import { useSessionRunStatus } from '../../store/use-session-store'
import { type SessionComposerState, useHasDraft } from '../composer/use-session-composer'
import { useSessionScreen } from '../session-screen-context'
import { NextPrompt } from './next-prompt'
import { PromptRecommendation } from './prompt-recommendation'

/** What the user could say next, while the agent is done and the composer is empty. */
function usePromptRecommendation(composer: SessionComposerState) {
  const { place, session, transport } = useSessionScreen()
  const { deviceId, sessionId } = place
  const link = useDeviceLink(deviceId)
  const { connectionEpoch } = link
  const { isRunning, hasTerminalError } = useSessionRunStatus(sessionId)
  // The initializer runs once, so timers and the request in flight outlast renders. Another
  // session is told apart by `scope`, not by a new instance.
  const [next] = useState(() => new NextPrompt())
  const suggestion = useStore(next.suggestion)
  // Before the first word is written the composer is empty, too.
  const isSpoken = useStore(isDictating)
  const blocked = useHasDraft(composer) || isSpoken || composer.isSending || composer.isEditing
  // Without a usable end time this is 0, for which nothing is asked.
  const revision = readNumber(session?.lastTurnEndedAt, 1) ?? 0
  // A string compares by value in the effect's dependencies, and the JSON form keeps the three
  // parts from running together.
  const scope = JSON.stringify([getMobileAuthOwner().accountKey, deviceId, sessionId])
  const available = canConnectOutboxPeer(link, deviceId)
  const agentKind = agentKindForSession(session?.agentKind)
  // `predict` is a dependency of the effect below: a new function at each render would run
  // `update` each time.
  const predict = useMemo(
    () => async (completionRevision: number, cacheOnly: boolean) => {
      const answer = await transport.predictNextPrompt({
        ...{ sessionId, agentKind, turnGen: 0, completionRevision, cacheOnly },
      })
      return readName(answer?.prompt)
    },
    [transport, sessionId, agentKind],
  )
  useEffect(() => {
    next.update({
      ...{ scope, revision, running: isRunning, blocked, hasTerminalError, available, connectionEpoch, predict },
    })
  }, [next, scope, revision, isRunning, blocked, hasTerminalError, available, connectionEpoch, predict])
  // Clears the timer and drops the request, so an answer that arrives after unmounting is ignored.
  useEffect(() => () => next.stop(), [next])
  // Between the press on "send" and the start of the turn it would come up again.
  useEffect(() => {
    if (composer.isSending) next.dismiss()
  }, [next, composer.isSending])

  // The store changes only in effects, after the render, so it may still hold the suggestion of
  // another session or turn here. Blocking merely hides it: when a draft is emptied again, the
  // same suggestion comes back.
  const isShown = suggestion?.scope === scope && suggestion.revision === revision && !isRunning && !blocked
  return { prompt: isShown ? suggestion.prompt : null, dismiss: () => next.dismiss() }
}

/** Offers the next message above an empty composer once the agent is done. */
export function SessionPromptRecommendation({ composer }: { composer: SessionComposerState }) {
  const { t } = useTranslation()
  const { prompt, dismiss } = usePromptRecommendation(composer)
  // The prompt is also the card's key, so a different one starts with a fresh offset and can be
  // dismissed anew.
  if (prompt === null) return null
  return (
    <View style={{ paddingBottom: spacing.sm }}>
      <PromptRecommendation
        key={prompt}
        prompt={prompt}
        accessibilityLabel={t('session.promptRecommendation.a11y', { prompt })}
        onPress={() => composer.draft.show(textComposerDocument(prompt), { focus: true })}
        onDismiss={dismiss}
      />
    </View>
  )
}
