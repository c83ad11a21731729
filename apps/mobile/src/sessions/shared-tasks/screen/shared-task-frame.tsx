/*
 * Provides the common outer parts of the shared-task screens: a page with a header and scrolling
 * content, a compact action button, and a modal card. None of them keeps state of its own; titles,
 * actions and close handlers come in as props. All take their colours from the theme.
 */
import type { ComponentProps, ReactNode } from 'react'
import { ScrollView, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { ModalCard } from '@/ui/sheets/modal-card'
import { Text } from '@/ui/text/text'
import { centredColumn } from '@/ui/window/centred-column'

interface ScreenProps {
  title: string
  onClose: () => void
  children: ReactNode
  /** Opened from the settings. */
  management?: boolean
}

export function SharedTaskScreen({ title, onClose, children, management = false }: ScreenProps) {
  const styles = useThemedStyles(createStyles)
  // The top inset pads the whole screen so that the header clears the status bar. The bottom inset
  // is added inside the scrolled content instead, so content may pass under the home indicator
  // while its end can still be scrolled clear of it.
  const { top, bottom } = useSafeAreaInsets()
  // With 'handled', a tap on a button works at once while the keyboard is open; otherwise the
  // first tap would merely close the keyboard.
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="sharedTask.screen">
      <SimpleStackHeader
        title={title}
        onBack={onClose}
        backTestID={management ? 'sharedTask.backToSettings' : 'sharedTask.back'}
      />
      <ScrollView
        keyboardShouldPersistTaps="handled"
        keyboardDismissMode="on-drag"
        style={[verticalScrollStyle, styles.scroll]}
        contentContainerStyle={[styles.content, { paddingBottom: bottom + spacing.xl }]}
      >
        {children}
      </ScrollView>
    </View>
  )
}

interface ActionProps extends Pick<ComponentProps<typeof MainWindowActionButton>, 'action' | 'grow' | 'buttonRef'> {
  /**
   * Shrinks the label's text alone; the density and the minimum height of 44 stay as they are.
   */
  compact?: boolean
}

export function SharedTaskAction({ action, grow, compact = false, buttonRef }: ActionProps) {
  const { colors } = useTheme()
  // `false` for other tones, which React Native ignores in a style array. For 'danger' the colour
  // stands last in that array and so wins over one set by the text style.
  const isDanger = action.tone === 'danger' && { color: colors.sharedTaskConfirmBackground }
  return (
    <MainWindowActionButton
      action={action}
      density="compact"
      grow={grow}
      buttonRef={buttonRef}
      numberOfLines={0}
      style={{ minHeight: 44 }}
      textStyle={[compact ? textStyles.caption : textStyles.bodySmall, isDanger]}
    />
  )
}

/**
 * There is no prop for visibility: the dialog shows for as long as it is mounted, so the owner
 * closes it by no longer rendering it after `onClose`.
 */
interface DialogProps {
  title: string
  onClose: () => void
  onShow?: () => void
  children: ReactNode
}

/** Where an invitation is pasted. */
export function SharedTaskAdmissionDialog({ title, onClose, onShow, children }: DialogProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <ModalCard
      visible
      onRequestClose={onClose}
      onShow={onShow}
      style={styles.dialog}
      testID="sharedTask.admissionDialog"
      backdropTestID="sharedTask.admissionBackdrop"
    >
      <ScrollView keyboardShouldPersistTaps="handled" contentContainerStyle={styles.dialogContent}>
        <Text accessibilityRole="header" style={styles.title}>
          {title}
        </Text>
        {children}
      </ScrollView>
    </ModalCard>
  )
}

/**
 * `flexGrow: 1` lets short content fill the page, which gives a child with `flex: 1` room to
 * centre itself. The dialog stops at 85% of the height available, and its inner ScrollView takes
 * up what is longer.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    scroll: { flex: 1 },
    content: {
      flexGrow: 1,
      ...centredColumn,
      gap: spacing.xl,
      padding: spacing.lg,
    },
    dialog: { maxWidth: 440, maxHeight: '85%' },
    dialogContent: { gap: spacing.lg },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
  }) as const
