/*
 * Puts a title row, contents and an optional footer into a modal sheet whose height comes from
 * useSheetSnap, and decides what each way out may do. The backdrop ignores what onClose answers,
 * while a drag waits for it: by then the surface has been pulled down, and has to be built anew if
 * the sheet stays. The caller owns `visible`; nothing here closes the sheet by itself.
 */
import { X } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { StyleSheet } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'
import { type MainWindowAction, MainWindowActionButton } from '../buttons/action-button'
import { Touchable } from '../buttons/touchable'
import { SheetModal } from './sheet-modal'
import { SheetSurface, type SheetSurfaceProps } from './sheet-surface'
import type { ContextSheetSnap } from './snap-heights'
import { useSheetSnap } from './use-sheet-snap'

interface LeadingAction {
  label: string
  accessibilityLabel?: string
  disabled?: boolean
  busy?: boolean
  onPress: () => void
  testID?: string
}

interface CompanionSheetProps {
  visible: boolean
  title: string
  /** False, also promised, when the sheet stays after all. */
  onClose: () => unknown
  onClosed?: () => void
  onShow?: () => void
  onBack?: () => void
  children?: ReactNode
  /** For contents that scroll in a way of their own. */
  renderScrollContent?: SheetSurfaceProps['renderScrollContent']
  footer?: ReactNode
  /** Neither a drag nor the backdrop nor the back button closes the sheet. */
  preventDismiss?: boolean
  /**
   * Takes the place of the back arrow in the title row. With onBack given as well, the system's
   * back button still goes back.
   */
  leadingAction?: LeadingAction
  trailingAction?: MainWindowAction
  initialSnap?: ContextSheetSnap
  testID?: string
}

/** A titled sheet for forms and lists, with a cross to leave it and an action of its own. */
export function CompanionSheet(props: CompanionSheetProps) {
  const { visible, onClose, onBack, preventDismiss = false } = props
  const snap = useSheetSnap(visible, props.initialSnap)
  // A new surface springs back to its height after a drag that was refused.
  const [refusals, setRefusals] = useState(0)
  // Nothing has moved on screen yet when this runs, so a refusal needs no repair and the answer is
  // dropped. An onBack takes precedence over it for the system's back button, even under
  // preventDismiss.
  const dismiss = preventDismiss ? () => undefined : () => void onClose()
  // Only a strict false counts as a refusal; undefined means the sheet closes. The new key mounts
  // the surface again, and its contents with it, so state that must outlive a refused drag belongs
  // above the surface.
  const dragAway = async () => {
    if (preventDismiss || (await onClose()) === false) setRefusals((count) => count + 1)
  }
  return (
    <SheetModal
      visible={visible}
      keyboardAvoiding
      onBackdropPress={dismiss}
      onRequestClose={onBack ?? dismiss}
      onClosed={props.onClosed}
      onShow={props.onShow}
    >
      <SheetSurface
        {...snap}
        key={refusals}
        title={props.title}
        onBack={onBack}
        onClose={() => void dragAway()}
        footer={props.footer}
        renderScrollContent={props.renderScrollContent}
        headerLeading={props.leadingAction ? <CloseButton action={props.leadingAction} /> : undefined}
        headerTrailing={
          props.trailingAction ? <MainWindowActionButton action={props.trailingAction} density="compact" /> : undefined
        }
        testID={props.testID}
      >
        {props.children}
      </SheetSurface>
    </SheetModal>
  )
}

function CloseButton({ action }: { action: LeadingAction }) {
  const { colors } = useTheme()
  return (
    <Touchable
      accessibilityLabel={action.accessibilityLabel ?? action.label}
      accessibilityState={{ busy: action.busy || undefined }}
      disabled={action.disabled || action.busy}
      disabledStyle={styles.disabled}
      hitSlop={4}
      onPress={action.onPress}
      testID={action.testID}
      pressedStyle={styles.pressed}
      style={[styles.close, { backgroundColor: colors.surfaceChip }]}
    >
      <X size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </Touchable>
  )
}

/**
 * The cross is 36 wide, and its hitSlop of 4 on either side brings the touch target to 44.
 */
const styles = StyleSheet.create({
  close: { width: 36, height: 36, alignItems: 'center', justifyContent: 'center', borderRadius: radius.pill },
  pressed: { opacity: 0.7 },
  disabled: { opacity: 0.5 },
})
