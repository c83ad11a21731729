/*
 * Shows a prompt with a hidden text field and an unlock button, and hands what was typed to
 * `onSubmit`. The text lives only in this component's state, so it is gone once the prompt
 * unmounts. After a refused try the caller sets `isWrong`, which adds a line saying so.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'

/** Asks for what opens a locked document. It is kept nowhere. */
export function PdfPassword({ isWrong, onSubmit }: { isWrong: boolean; onSubmit: (password: string) => void }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [password, setPassword] = useState('')
  // The keyboard's submit key gets here even when the field is empty, while the button is disabled
  // then, so the check for an empty password has to stand here too. Spaces are kept, since they
  // may belong to a password.
  const submit = () => password && onSubmit(password)
  return (
    <View style={styles.prompt} testID="filePreview.pdfPassword">
      <Text style={styles.text}>{t('files.preview.pdfLocked')}</Text>
      <TextInput
        accessibilityLabel={t('files.preview.pdfPassword')}
        autoCapitalize="none"
        autoFocus
        onChangeText={setPassword}
        onSubmitEditing={submit}
        placeholder={t('files.preview.pdfPassword')}
        placeholderTextColor={colors.textPlaceholder}
        secureTextEntry
        style={styles.input}
        testID="filePreview.pdfPasswordInput"
        value={password}
      />
      {isWrong ? <Text style={styles.wrong}>{t('files.preview.pdfWrongPassword')}</Text> : null}
      <MainWindowActionButton
        action={{
          ...{ label: t('files.preview.openLink'), tone: 'primary', onPress: submit, disabled: password === '' },
          testID: 'filePreview.pdfUnlock',
        }}
      />
    </View>
  )
}

/**
 * `lineHeight: undefined` has to come after the body style to take its line height away from the
 * input, whose height is fixed at 48. `as const` keeps values such as 'center' as literal types,
 * which the style props need.
 */
const createStyles = (colors: Palette) =>
  ({
    prompt: { flex: 1, justifyContent: 'center', gap: spacing.md, padding: spacing.xl },
    text: { ...textStyles.body, textAlign: 'center', color: colors.textPrimary },
    input: {
      ...textStyles.body,
      ...{ lineHeight: undefined, height: 48, paddingHorizontal: spacing.lg, borderRadius: radius.pill },
      ...{ backgroundColor: colors.surfaceChip, color: colors.textPrimary },
    },
    wrong: { ...textStyles.footnote, textAlign: 'center', color: colors.errorText },
  }) as const
