/*
 * Reads the home roster, merges its bots and groups into one ordered list, and draws the start of
 * that list as a horizontal strip. The hook gives the entries to the parent, which passes them
 * back into the section as a prop; the section reads the roster again for the connection state. A
 * press opens the teammate directly, while the menu and the chevron report to the parent through
 * onAsk.
 */
import { useMemo } from 'react'
import { ScrollView, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Unfolding } from '@/ui/motion/unfolding'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { useHomeRoster } from '../../data/roster/home-roster'
import { BotStripCell } from './bot-strip-cell'
import { GroupStripCell } from './group-entries'
import { type TeammateEntry, teammateEntries } from './teammate-entries'
import type { AskedTeammates } from './teammate-sheets'
import { TeammatesMenu } from './teammates-menu'
import { useOpenTeammate } from './use-open-teammate'

/** Bots that live on the user's computers and groups of people and bots, the one with the latest word first. */
export function useHomeTeammates() {
  const known = useHomeRoster()
  const bots = known?.teammates.items
  const groups = known?.groups.items
  // The empty fallbacks are made inside the callback; as dependencies they would be new arrays
  // each time and defeat the memo.
  const entries = useMemo(() => teammateEntries(bots ?? [], groups ?? []), [bots, groups])
  // Counts as remembered until the roster is there, so callers do not take the empty list for a
  // fresh answer.
  return { entries, remembered: known?.teammates.remembered ?? true }
}

/** Further ones are found in the list of all. */
const MAX_IN_STRIP = 24

interface SectionProps {
  entries: readonly TeammateEntry[]
  shown: boolean
  /**
   * Dims the strip and blocks touches on all of it, the menu and the chevron included.
   */
  disabled: boolean
  onAsk(asked: AskedTeammates): void
}

/** The teammates in one line, with a way to all of them; no room at all where there are none. */
export function HomeTeammatesSection({ entries, shown, disabled, onAsk }: SectionProps) {
  const { t } = useTranslation()
  const known = useHomeRoster()
  const { open } = useOpenTeammate()
  // Stands after the hooks, which have to run in the same order on each render.
  if (!known) return null
  const { connectionState } = known.roster
  const { isOnline } = known.groups
  // Folds shut when there are no entries, even if shown is true. Of 30 entries the first 24 are
  // drawn. The key of each holds its kind, so a bot and a group with equal row keys do not clash,
  // and a RowBoundary wraps each one separately.
  return (
    <Unfolding open={shown && entries.length > 0}>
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
          {entries.slice(0, MAX_IN_STRIP).map((entry) => (
            <RowBoundary key={`${entry.kind}:${entry.row.key}`} of={entry.row}>
              {entry.kind === 'group' ? (
                <GroupStripCell row={entry.row} isOnline={isOnline} onPress={() => open(entry)} />
              ) : (
                <BotStripCell row={entry.row} connectionState={connectionState} onPress={() => open(entry)} />
              )}
            </RowBoundary>
          ))}
        </ScrollView>
        <TeammatesMenu {...known.roster} onAsk={onAsk} />
        <Touchable
          accessibilityLabel={t('devices.list.menu.allTeammates')}
          onPress={() => onAsk({ kind: 'all' })}
          testID="home.teammatesStrip.all"
          style={{ height: 48, justifyContent: 'center', paddingHorizontal: spacing.lg }}
        >
          <Chevron direction="right" />
        </Touchable>
      </View>
    </Unfolding>
  )
}
