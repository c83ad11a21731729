/*
 * Shows the work behind a message as a fold that costs no request until it is opened. The outer
 * component decides whether the work may be seen and on which computer its session is, the middle
 * one draws the fold, and Entries reads the rows once it is mounted. Folding it again unmounts
 * Entries and drops its rows, so the next opening reads them anew.
 */
import { useEffect, useState } from 'react'
import type { BotGroupProcessRef } from 'tamber-shared/bot-groups/chat-data'
import type { MessageRow } from 'tamber-shared/records'
import { useAuth } from '@/auth/auth-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { TeammateProcess, useTeammateElapsedTitle } from '@/sessions/conversation-view/process/teammate-process'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { Text } from '@/ui/text/text'
import { readBotGroupProcessMessages } from '../cards/process'
import { BotGroupProcessEntries } from './process-entries'

/** How many rows around a message the computer gives at a time. */
export const PROCESS_RADIUS = 80

interface ProcessProps {
  process: BotGroupProcessRef
  /** The bot is the user's own: nobody else may look into its session. */
  owned: boolean
  /** Where it ran, unless the message says so itself. */
  deviceId: string
}

/** The work behind a bot's message, folded; it is fetched once somebody opens it. */
export function BotGroupProcess({ process, owned, deviceId }: ProcessProps) {
  const { accountGeneration } = useAuth()
  // The computer named by the process goes before the one passed in. Without either there is
  // nowhere to read from, and nothing is drawn.
  const place = process.deviceId ?? deviceId
  if (!owned || !place) return null
  // Another account, computer, session or turn gives another key and so a fresh component; rows
  // read for one can't remain on show for another.
  const key = [accountGeneration, place, process.sessionId, process.clientId, process.executionId].join(':')
  return <BotGroupProcessHistory key={key} process={process} deviceId={place} />
}

function BotGroupProcessHistory({ process, deviceId }: Omit<ProcessProps, 'owned'>) {
  const title = useTeammateElapsedTitle(false, undefined, process.durationMs)
  // The row of a bot at work forms its id from the executionId in the same way, so a run keeps one
  // name during its work and after it.
  const id = `group-process:${process.executionId}`
  return (
    <TeammateProcess id={id} title={title}>
      {(isOpen) => (isOpen ? <Entries id={id} process={process} deviceId={deviceId} /> : null)}
    </TeammateProcess>
  )
}

function Entries({ id, process, deviceId }: Omit<ProcessProps, 'owned'> & { id: string }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { aroundMessagesByClientId } = useMobileTamberTransport(deviceId)
  // Its value means nothing in itself: it is among the effect's dependencies, so raising it starts
  // another read.
  const [attempt, setAttempt] = useState(0)
  // One state for all three cases, so rows can't be on show together with the placeholder or the
  // retry button.
  const [messages, setMessages] = useState<readonly MessageRow[] | 'loading' | 'failed'>('loading')
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt is another read
  useEffect(() => {
    let isOver = false
    // Drops what arrives after the cleanup. Otherwise a slow read for an earlier turn could
    // overwrite the rows of the present one.
    const show = (found: typeof messages) => isOver || setMessages(found)
    const readWindow = (clientId: string) =>
      aroundMessagesByClientId(process.sessionId, clientId, { radius: PROCESS_RADIUS })
    // Needed for a retry: it takes the failed state off the screen while the new read runs.
    show('loading')
    readBotGroupProcessMessages(process, readWindow, () => isOver).then(show, () => show('failed'))
    return () => {
      isOver = true
    }
  }, [process.sessionId, process.clientId, aroundMessagesByClientId, attempt])
  if (messages === 'loading') return <RemoteListSyncingPlaceholder />
  if (messages === 'failed')
    return (
      <Touchable onPress={() => setAttempt(attempt + 1)} style={styles.retry}>
        <Text style={styles.retryText}>{t('message.renderer.retryToolInput')}</Text>
      </Touchable>
    )
  return <BotGroupProcessEntries {...{ messages, id, deviceId }} sessionId={process.sessionId} />
}

const createStyles = (colors: Palette) =>
  ({
    retry: { minHeight: 44, justifyContent: 'center' },
    retryText: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
