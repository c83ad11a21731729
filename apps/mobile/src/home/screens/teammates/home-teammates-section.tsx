import { useMemo, useState } from 'react'
import { ScrollView, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { conversationSessionId, type RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { spacing } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Unfolding } from '@/ui/motion/unfolding'
import { useTaskListNavigation } from '@/ui/navigation/task-list-navigation'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import { useHomeRoster } from '../../data/roster/home-roster'
import { BotStripCell } from './bot-strip-cell'
import { TeammatesSheet } from './teammates-sheet'

/** The helpers that live on the user's computers, the newest first. */
export function useHomeTeammates() {
  const known = useHomeRoster()
  const items = known?.teammates.items
  const rows = useMemo(() => newestFirst(items ?? []), [items])
  return { rows, remembered: known?.teammates.remembered ?? true, connectionState: known?.roster.connectionState }
}

interface SectionProps extends Pick<ReturnType<typeof useHomeTeammates>, 'rows' | 'connectionState'> {
  shown: boolean
  disabled: boolean
}

/** The teammates in one line, with a way to all of them; no room at all where there are none. */
export function HomeTeammatesSection({ rows, connectionState = unknown, shown, disabled }: SectionProps) {
  const { t } = useTranslation()
  const { sidebar, runNavigation } = useTaskListPlace()
  const navigate = useTaskListNavigation({ sidebar, runNavigation })
  const [showsAll, setShowsAll] = useState(false)
  const open = (row: RemoteCollectionRow) => {
    const sessionId = conversationSessionId(row)
    const { deviceId, deviceName } = row.host
    if (sessionId) navigate({ pathname: '/sessions/[sessionId]', params: { sessionId, deviceId, deviceName } })
  }
  return (
    <>
      <Unfolding open={shown && rows.length > 0}>
        <View
          pointerEvents={disabled ? 'none' : 'auto'}
          style={{ flexDirection: 'row', alignItems: 'center', opacity: disabled ? 0.4 : 1 }}
          testID="home.teammatesStrip"
        >
          <ScrollView
            horizontal
            aria-label={t('devices.list.menu.teammates')}
            showsHorizontalScrollIndicator={false}
            contentContainerStyle={{ gap: spacing.sm, paddingHorizontal: spacing.xs, paddingVertical: spacing.sm }}
          >
            {rows.map((row) => (
              <RowBoundary key={row.key} of={row}>
                <BotStripCell row={row} connectionState={connectionState} onPress={() => open(row)} />
              </RowBoundary>
            ))}
          </ScrollView>
          <Touchable
            accessibilityLabel={t('devices.list.menu.allTeammates')}
            onPress={() => setShowsAll(true)}
            testID="home.teammatesStrip.all"
            style={{ height: 48, justifyContent: 'center', paddingHorizontal: spacing.lg }}
          >
            <Chevron direction="right" />
          </Touchable>
        </View>
      </Unfolding>
      <MountOnFirstOpen open={showsAll}>
        {() => (
          <TeammatesSheet
            {...{ rows, connectionState }}
            visible={showsAll}
            onClose={() => setShowsAll(false)}
            onOpen={open}
          />
        )}
      </MountOnFirstOpen>
    </>
  )
}

const unknown = () => null

/** Without a conversation there is nothing that could be opened. */
const newestFirst = (rows: readonly RemoteCollectionRow[]): RemoteCollectionRow[] =>
  rows
    .filter((row) => row.item.ref.kind === 'bot' && conversationSessionId(row) !== null)
    .sort((a, b) => (b.item.display.timestamp ?? 0) - (a.item.display.timestamp ?? 0) || a.key.localeCompare(b.key))
