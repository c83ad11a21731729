/*
 * Shows the menu of a message as a sheet with one card of actions and another to cancel. Pressing
 * an action only notes it in a ref and asks the owner to close; the action itself runs from
 * onClosed, once the modal reports that it has gone. Cancelling empties the ref first, so the same
 * closing path then does nothing.
 */
import { Link2, type LucideIcon, MessageSquarePlus, Pencil, Trash2, Undo2 } from 'lucide-react-native'
import { useEffect, useRef } from 'react'
import { StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { BlurBackdrop } from '@/ui/sheets/blur-backdrop'
import { SheetModal } from '@/ui/sheets/sheet-modal'
import { Text } from '@/ui/text/text'
import type { MessageMenuAction, MessageMenuItem } from './message-menu'

/**
 * The Record type demands an icon for each action, so a new one without an icon does not compile.
 */
const ICONS: Record<MessageMenuAction, LucideIcon> = {
  'side-chat': MessageSquarePlus,
  'add-to-chat': MessageSquarePlus,
  'copy-link': Link2,
  edit: Pencil,
  rewind: Undo2,
  delete: Trash2,
}

interface MessageActionSheetProps {
  /**
   * The owner holds this and has to set it to false on onClose; the sheet does not hide itself.
   */
  visible: boolean
  items: readonly MessageMenuItem[]
  /**
   * These stay in the list, dimmed, and cannot be pressed.
   */
  disabledActions?: readonly MessageMenuAction[]
  /**
   * Called after closing and not on the press, so the owner must keep what the action needs until
   * then.
   */
  onAction: (id: MessageMenuAction) => void
  onClose: () => void
}

/** What can be done with a message. A choice takes effect once the sheet has gone, so that what it opens is seen. */
export function MessageActionSheet({
  visible,
  items,
  disabledActions = [],
  onAction,
  onClose,
}: MessageActionSheetProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const insets = useSafeAreaInsets()
  // A ref, since nothing drawn depends on it and onClosed must see the latest choice without
  // another render.
  const chosen = useRef<MessageMenuAction | null>(null)
  // A choice left from an earlier opening must not run when this one closes.
  useEffect(() => {
    if (visible) chosen.current = null
  }, [visible])
  // Also covers a press on the backdrop while the sheet is already leaving after a choice: that
  // choice is dropped. The ref must be emptied before onClose, in case closing is reported at
  // once.
  const cancel = () => {
    chosen.current = null
    onClose()
  }
  return (
    <SheetModal
      visible={visible}
      backdropTestID="message.actions.backdrop"
      onBackdropPress={cancel}
      onRequestClose={cancel}
      onClosed={() => {
        // Read and emptied before the call, so that one choice runs once, even if the action opens
        // the sheet again or closing is reported twice.
        const action = chosen.current
        chosen.current = null
        if (action) onAction(action)
      }}
    >
      <View style={[styles.area, { paddingBottom: Math.max(insets.bottom, spacing.md) }]}>
        <View style={styles.card} testID="message.actions.sheet">
          <BlurBackdrop intensity={32} overlayColor={colors.sheetActionSurface} style={StyleSheet.absoluteFill} />
          {items.map(({ id, label, destructive, separatorBefore }) => {
            const Icon = ICONS[id]
            // The label takes the same colour as the icon, so a destructive action is marked in
            // both.
            const color = destructive ? colors.destructive : colors.textPrimary
            return (
              <Touchable
                key={id}
                accessibilityLabel={label}
                disabled={disabledActions.includes(id)}
                disabledStyle={styles.disabled}
                onPress={() => {
                  // Noted before onClose, because onClosed looks for it there.
                  chosen.current = id
                  onClose()
                }}
                style={[styles.row, separatorBefore && styles.separated]}
                testID={`message.actions.${id}`}
              >
                <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={color} />
                <Text numberOfLines={1} style={[styles.label, { color }]}>
                  {label}
                </Text>
              </Touchable>
            )
          })}
        </View>
        <View style={styles.card}>
          <BlurBackdrop intensity={32} overlayColor={colors.sheetActionSurface} style={StyleSheet.absoluteFill} />
          <Touchable
            accessibilityLabel={t('session.common.cancel')}
            onPress={cancel}
            style={[styles.row, styles.cancel]}
            testID="message.actions.cancel"
          >
            <Text style={[styles.label, { color: colors.textPrimary }]}>{t('session.common.cancel')}</Text>
          </Touchable>
        </View>
      </View>
    </SheetModal>
  )
}

/**
 * The card clips its content, as the blurred backdrop fills it to the edges and would otherwise
 * show beyond the round corners.
 */
const createStyles = (colors: Palette) =>
  ({
    area: { gap: spacing.sm, paddingHorizontal: spacing.md },
    card: {
      overflow: 'hidden',
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.sheetActionBorder,
    },
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 54, paddingHorizontal: spacing.lg },
    separated: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.sheetActionBorder },
    cancel: { justifyContent: 'center' },
    label: { ...textStyles.bodySmall, flexShrink: 1, fontWeight: fontWeight.medium },
    disabled: { opacity: 0.42 },
  }) as const
