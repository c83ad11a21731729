/*
 * Renders a sideways-scrolling row of compact buttons, one per filter, and reports a press through
 * onChange; the chosen filter is held by the parent.
 */
import { ScrollView } from 'react-native'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { centredColumn } from '@/ui/window/centred-column'
import {
  type RemoteSessionOverview,
  remoteSessionFilterBaseLabel,
  remoteSessionFilterLabel,
} from '../../data/tasks/session-overview'
import type { RemoteSessionStatusFilter } from '../../data/tasks/session-sections'

/**
 * The array's order is the order on screen.
 */
const FILTERS: readonly RemoteSessionStatusFilter[] = ['active', 'waiting', 'automation', 'archived', 'all']

interface FilterBarProps {
  filter: RemoteSessionStatusFilter
  overview: RemoteSessionOverview
  onChange(filter: RemoteSessionStatusFilter): void
}

/** Which of a computer's tasks show. */
export function DeviceFilterBar({ filter, overview, onChange }: FilterBarProps) {
  // flexGrow 0 keeps the scroll view at the height of its buttons; by default it would stretch
  // down the column. With waiting chosen, that button alone gets the label built from the
  // overview, and the other four get the base label.
  return (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      style={{ ...centredColumn, flexGrow: 0 }}
      contentContainerStyle={{ gap: spacing.sm, paddingHorizontal: spacing.lg, paddingVertical: spacing.sm }}
    >
      {FILTERS.map((one) => (
        <MainWindowActionButton
          key={one}
          density="compact"
          action={{
            // Of the others the phone may hold only a part.
            label: one === filter ? remoteSessionFilterLabel(one, overview) : remoteSessionFilterBaseLabel(one),
            ...{ active: one === filter, onPress: () => onChange(one), testID: `deviceDetail.filter.${one}` },
          }}
        />
      ))}
    </ScrollView>
  )
}
