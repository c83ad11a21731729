/*
 * A checkbox that switches between the whole conversation and what was ticked before. The ticks
 * themselves live in the shared store, while this component remembers only the earlier set, for
 * one way back.
 */
import { useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, navigationChrome, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { ShareCheckboxMark } from './share-message-checkbox'
import { areAllSelected, shareSelectionStore } from './share-selection'
import { useShareSelectionRevision } from './use-share-selection'

interface ShareSelectAllButtonProps {
  busy?: boolean
  /** Of the whole conversation, in its order. */
  shareableIds: readonly string[]
}

/** Ticks every message. Pressed again, it brings back what was ticked before. */
export function ShareSelectAllButton({ busy = false, shareableIds }: ShareSelectAllButtonProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Called for its subscription alone: each change of the store renders the button again, and only
  // so is the check below made anew.
  useShareSelectionRevision()
  // Empty until the first press. If all messages were ticked one by one, a press therefore finds
  // nothing to bring back and clears the selection.
  const before = useRef<ReadonlySet<string>>(new Set())
  const checked = areAllSelected(shareableIds)
  const press = () => {
    if (areAllSelected(shareableIds)) {
      // Going through the shareable ids leaves out remembered ones that can't be shared any more.
      // With a, b, c and only b ticked, the first press ticks all three and the second leaves b.
      shareSelectionStore.setSelection(shareableIds.filter((id) => before.current.has(id)))
      before.current = new Set()
    } else {
      // Has to be copied before the next line, which replaces what the store holds.
      before.current = new Set(shareSelectionStore.getSelectedIds())
      shareSelectionStore.setSelection(shareableIds)
    }
  }
  const label = t(`session.shareImage.${checked ? 'clearAll' : 'selectAll'}`)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityRole="checkbox"
      accessibilityState={{ checked }}
      disabled={busy || shareableIds.length === 0}
      onPress={press}
      style={styles.button}
      testID="session.shareImage.selectAll"
    >
      <ShareCheckboxMark checked={checked} />
      <Text numberOfLines={1} style={styles.label}>
        {label}
      </Text>
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    button: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, height: navigationChrome.target },
    label: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
  }) as const
