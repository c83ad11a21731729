/*
 * Presents the consent to the legal texts in two forms, a check mark within the step and a dialog
 * over it. Neither remembers the answer: the caller holds the checked state and learns of each
 * choice through callbacks. Both draw their wording through LegalStatementText, so the terms and
 * the privacy policy can be opened from either one.
 */
import { Check } from 'lucide-react-native'
import { View } from 'react-native'
import { Modal } from '@/platform/views/modal'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { loginText } from '../../login-texts'
import { LegalStatementText, plainStatement } from './legal-statement'

/** The check mark without which nothing is sent. */
export function LoginConsentRow({ checked, onToggle }: { checked: boolean; onToggle: () => void }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // One text serves twice: with links for reading, and as plain words for the label of the
  // checkbox, which has no text of its own.
  const statement = loginText('consentStatement')
  // Only the mark is inside the Touchable. The sentence stands next to it, so pressing a link
  // opens a page and does not toggle the consent.
  return (
    <View style={styles.row} testID="login.consentRow">
      <Touchable
        accessibilityRole="checkbox"
        accessibilityLabel={plainStatement(statement)}
        accessibilityState={{ checked }}
        onPress={onToggle}
        testID="login.consentRadio"
        style={styles.radioArea}
      >
        <View style={[styles.radio, checked && styles.checkedRadio]}>
          {checked ? <Check size={14} strokeWidth={3} color={colors.login.consentRadioCheck} /> : null}
        </View>
      </Touchable>
      <LegalStatementText statement={statement} style={styles.statement} testID="login.consent" />
    </View>
  )
}

/** Asked when somebody goes on without the check mark. */
export function LoginConsentDialog({ onAgree, onDisagree }: { onAgree: () => void; onDisagree: () => void }) {
  // There is no flag for visibility: the caller shows the dialog by rendering it and ends it by
  // leaving it out. A close request from the system, such as Android's Back, counts as
  // disagreeing. The overlay has no press handler, so a tap beside the panel gives no answer.
  const styles = useThemedStyles(createStyles)
  return (
    <Modal transparent statusBarTranslucent navigationBarTranslucent animationType="fade" onRequestClose={onDisagree}>
      <View style={styles.overlay} testID="login.consentDialog">
        <View style={styles.panel}>
          <Text accessibilityRole="header" style={styles.title} testID="login.consentDialogTitle">
            {loginText('consentTitle')}
          </Text>
          <LegalStatementText statement={loginText('consentBody')} style={styles.body} testID="login.consentDialog" />
          <View style={styles.buttons}>
            <DialogButton label={loginText('consentDisagree')} onPress={onDisagree} testID="login.consentDisagree" />
            <DialogButton label={loginText('consentAgree')} onPress={onAgree} primary testID="login.consentAgree" />
          </View>
        </View>
      </View>
    </Modal>
  )
}

/**
 * The primary styles come after the base ones in each array and so override their colours, while
 * size and shape stay equal for both buttons.
 */
function DialogButton(props: { label: string; onPress: () => void; primary?: boolean; testID: string }) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable onPress={props.onPress} testID={props.testID} style={[styles.button, props.primary && styles.agree]}>
      <Text numberOfLines={1} style={[styles.buttonLabel, props.primary && styles.agreeLabel]}>
        {props.label}
      </Text>
    </Touchable>
  )
}

/**
 * The area for the press is 44 wide and the circle 20. Since flex-end pushes the circle towards
 * the words, the other 24 are shared by the right padding and the outer side. The statement may
 * shrink, so a long sentence wraps instead of running out of the row. In the dialog, the panel
 * fills the width up to 340, and flex 1 gives both buttons the same share of it whatever the
 * length of their labels.
 */
const createStyles = ({ login }: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center' },
    // Reaches into the margin, so that the words keep the room.
    radioArea: {
      width: 44,
      minHeight: 44,
      marginLeft: -spacing.lg,
      paddingRight: spacing.sm,
      alignItems: 'flex-end',
      justifyContent: 'center',
    },
    radio: {
      width: 20,
      height: 20,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: 1.5,
      borderColor: login.consentRadioBorder,
      backgroundColor: login.consentRadioBg,
    },
    checkedRadio: { borderColor: login.consentRadioCheckedBg, backgroundColor: login.consentRadioCheckedBg },
    statement: { ...textStyles.footnote, flexShrink: 1, color: login.controlText },
    overlay: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      padding: spacing.lg,
      backgroundColor: login.consentOverlay,
    },
    panel: {
      width: '100%',
      maxWidth: 340,
      gap: spacing.sm,
      padding: spacing.xl,
      borderRadius: radius.container,
      borderWidth: 1,
      borderColor: login.panelBorder,
      backgroundColor: login.panelBg,
    },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, color: login.titleText },
    body: { ...textStyles.bodySmall, color: login.secondaryText },
    buttons: { flexDirection: 'row', gap: spacing.md, marginTop: spacing.md },
    button: {
      flex: 1,
      minHeight: 44,
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.sm,
      borderRadius: radius.pill,
      backgroundColor: login.secondaryButtonBg,
    },
    agree: { backgroundColor: login.primaryButtonBg },
    buttonLabel: { ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: login.secondaryButtonText },
    agreeLabel: { color: login.primaryButtonText },
  }) as const
