/*
 * Shows the notes of a turn that is under way by joining two sources: one read of the rows around
 * the message that began the turn, made whenever the screen gains focus, and the rows that the
 * session store receives live. While the screen has focus the effect holds the store's message
 * work for the session, and it releases that on leaving. The joined rows go to
 * BotGroupProcessEntries for drawing.
 */
import { useCallback, useMemo, useState } from 'react'
import type { MessageRow } from 'tamber-shared/records'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { readMoment } from '@/lib/read-record'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useRemoteSessionMessages } from '@/sessions/store/use-session-store'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { isBotGroupProcessMessageVisible, readBotGroupProcessMessages } from '../cards/process'
import { BotGroupProcessEntries } from './process-entries'
import { PROCESS_RADIUS } from './process-history'

interface NotesProps {
  deviceId: string
  sessionId: string
  /** Of the message that began the turn. */
  clientId: string
  executionId: string
  /**
   * Decides which live rows belong to the turn when the message that began it isn't among them.
   */
  since?: number
  running: boolean
}

const keyOf = ({ clientId, id }: MessageRow) => clientId ?? id ?? ''

/** What a bot does right now, as its own session tells it. */
export function BotGroupLiveNotes({ deviceId, sessionId, clientId, executionId, since, running }: NotesProps) {
  const { aroundMessagesByClientId } = useMobileTamberTransport(deviceId)
  const [read, setRead] = useState<readonly MessageRow[]>([])
  useFocusEffect(
    useCallback(() => {
      const work = remoteSessionStore.acquireSessionMessageWork(sessionId, true)
      let isOver = false
      setRead([])
      readBotGroupProcessMessages(
        { clientId },
        (anchor) => aroundMessagesByClientId(sessionId, anchor, { radius: PROCESS_RADIUS }),
        () => isOver,
      ).then(
        (messages) => isOver || setRead(messages),
        // What comes in from now on is shown all the same.
        () => undefined,
      )
      return () => {
        // Keeps a read that ends after the focus or the turn has changed from filling in rows that
        // no longer belong here.
        isOver = true
        work.release()
      }
    }, [sessionId, clientId, aroundMessagesByClientId]),
  )
  const rows = useRemoteSessionMessages(sessionId)
  const notes = useMemo(() => {
    const anchor = rows.findIndex((row) => row.clientId === clientId)
    const isSince = (row: MessageRow) => since !== undefined && (readMoment(row.createdAt) ?? 0) >= since
    // Normally what follows the turn's first message is taken. If the store doesn't hold that
    // message, the start time decides, and a row without a readable time is left out. With neither
    // of them, only the rows that were read are shown.
    const live = anchor >= 0 ? rows.slice(anchor + 1) : rows.filter(isSince)
    const byId = new Map<string, MessageRow>()
    // Live rows come second, so they replace a read row with the same key but keep its place in
    // the order.
    for (const row of [...read, ...live.filter(isBotGroupProcessMessageVisible)]) byId.set(keyOf(row), row)
    return [...byId.values()]
  }, [read, rows, clientId, since])
  return (
    <BotGroupProcessEntries
      messages={notes}
      id={`group-process:${executionId}`}
      {...{ deviceId, sessionId, running }}
    />
  )
}
