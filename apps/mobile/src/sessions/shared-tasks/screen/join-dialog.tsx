/*
 * Takes an invitation as typed or pasted text and has the desk join the task that it leads to. The
 * text lives in the dialog, while `busy` and `notice` come from the desk's state, so what
 * `desk.run` writes there locks the field and shows the error. A refused text leaves the dialog
 * open, ready to be corrected. After a success the parent is told first, and only then does the
 * desk read anew.
 */
import { useState } from 'react'
import { Keyboard, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import type { SharedTaskDesk } from './shared-task-desk'
import { SharedTaskAction, SharedTaskAdmissionDialog } from './shared-task-frame'

interface JoinDialogProps {
  desk: SharedTaskDesk
  onClose: () => void
  onJoined: () => void
}

/** Takes an invitation that came by any other way than a tap. */
export function JoinDialog({ desk, onClose, onJoined }: JoinDialogProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [text, setText] = useState('')
  const { busy, notice } = useStore(desk.state)
  const join = async () => {
    // `run` resolves to nothing and turns errors into a notice, so the result leaves the action
    // through this variable. It stays null if the desk was busy, the text was refused or the
    // request failed.
    let joined: string | null = null
    // With a reload, `run` would finish a whole reading before it returned, and `onJoined` would
    // have to wait for it.
    await desk.run(
      async (isCurrent) => {
        joined = await desk.join(text, isCurrent)
      },
      { reload: false, context: 'join' },
    )
    if (!joined) return
    Keyboard.dismiss()
    onJoined()
    // This must come after `run` has ended, because `load` reads nothing while the desk is busy.
    await desk.load()
  }
  return (
    <SharedTaskAdmissionDialog title={t('sharedTask.join')} onClose={onClose}>
      <Text style={styles.words}>{t('sharedTask.joinBody')}</Text>
      <TextInput
        autoFocus
        multiline
        autoCapitalize="none"
        autoCorrect={false}
        accessibilityLabel={t('sharedTask.joinField')}
        placeholder={t('sharedTask.joinField')}
        placeholderTextColor={colors.textPlaceholder}
        editable={!busy}
        value={text}
        onChangeText={setText}
        style={styles.field}
        testID="sharedTask.invitationInput"
      />
      {notice && !busy ? (
        <Text accessibilityRole="alert" style={styles.error}>
          {t(notice.key, notice.params)}
        </Text>
      ) : null}
      <View style={styles.actions}>
        <SharedTaskAction grow action={{ label: t('session.common.cancel'), disabled: busy, onPress: onClose }} />
        <SharedTaskAction
          grow
          action={{
            label: t('sharedTask.joinAction'),
            ...{ tone: 'primary', busy, disabled: text.trim() === '', onPress: () => void join() },
            testID: 'sharedTask.joinAction',
          }}
        />
      </View>
    </SharedTaskAdmissionDialog>
  )
}

const createStyles = (colors: Palette) =>
  ({
    words: { ...textStyles.bodySmall, color: colors.textSecondary },
    field: {
      ...textStyles.bodySmall,
      minHeight: 88,
      maxHeight: 160,
      padding: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      color: colors.textPrimary,
    },
    error: { ...textStyles.footnote, color: colors.errorText },
    actions: { flexDirection: 'row', gap: spacing.sm },
  }) as const
