/*
 * Shows a card with a title, one text field, an optional error and two buttons. The caller holds
 * the draft, the error and the saving flag: typing goes out through onChangeDraft and has to come
 * back as `draft` to show in the field. While saving, the field is locked and neither confirming
 * nor leaving gets through.
 */
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '../buttons/action-button'
import { Text } from '../text/text'
import { TextInput } from '../text/text-input'
import { ModalCard } from './modal-card'

interface NameDialogProps {
  visible: boolean
  title: string
  placeholder: string
  draft: string
  maxLength: number
  /**
   * Undefined, null and an empty string alike leave the line out.
   */
  error?: string | null
  saving: boolean
  save: { label: string; accessibilityLabel: string }
  cancel: { label: string; accessibilityLabel: string }
  onChangeDraft(draft: string): void
  onConfirm(): void
  onCancel(): void
  /** Its parts append their own names. */
  testID: string
}

/** Asks for one name. */
export function NameDialog(props: NameDialogProps) {
  const { visible, title, draft, saving, error, onConfirm, onCancel, testID } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // A draft of blanks alone cannot be saved. The trimming serves this check only; onConfirm gets
  // no text, so the caller decides what becomes of blanks around a name.
  const canSave = draft.trim() !== '' && !saving
  // Serves the system's way back, a tap beside the card and the cancel button, so that none of
  // them drops the dialog in the middle of a save.
  const cancel = () => {
    if (!saving) onCancel()
  }
  // The keyboard's done key follows the same canSave as the button; otherwise it could confirm an
  // empty name or save twice.
  return (
    <ModalCard
      visible={visible}
      onRequestClose={cancel}
      onPressBeside={cancel}
      style={styles.card}
      testID={`${testID}.modal`}
      backdropTestID={`${testID}.backdrop`}
    >
      <Text accessibilityRole="header" style={styles.title}>
        {title}
      </Text>
      <TextInput
        autoFocus
        selectTextOnFocus
        accessibilityLabel={title}
        editable={!saving}
        maxLength={props.maxLength}
        placeholder={props.placeholder}
        placeholderTextColor={colors.textPlaceholder}
        returnKeyType="done"
        onChangeText={props.onChangeDraft}
        onSubmitEditing={canSave ? onConfirm : undefined}
        style={styles.input}
        testID={`${testID}.input`}
        value={draft}
      />
      {error ? (
        <Text accessibilityRole="alert" style={styles.error}>
          {error}
        </Text>
      ) : null}
      <View style={styles.actions} testID={`${testID}.actions`}>
        <MainWindowActionButton
          grow
          action={{ ...props.cancel, disabled: saving, onPress: cancel, testID: `${testID}.cancel` }}
        />
        <MainWindowActionButton
          grow
          action={{
            ...props.save,
            ...{ tone: 'primary', busy: saving, disabled: !canSave, onPress: onConfirm, testID: `${testID}.save` },
          }}
        />
      </View>
    </ModalCard>
  )
}

const createStyles = (colors: Palette) =>
  ({
    card: { gap: spacing.lg },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    input: {
      ...textStyles.body,
      minHeight: 44,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      color: colors.textPrimary,
    },
    error: { ...textStyles.footnote, color: colors.errorText },
    actions: { flexDirection: 'row', gap: spacing.sm },
  }) as const
