/*
 * Lets the user type a new name for this device, save it or reset it, and goes back once that is
 * done. One `rename` object from the hook carries text, message and progress to the field, the
 * buttons and the guard against leaving. While a request is pending the field is locked and the
 * screen can't be left; with an unsaved change, leaving asks first.
 */
import { useRouter } from 'expo-router'
import { usePreventRemove } from 'expo-router/react-navigation'
import { X } from 'lucide-react-native'
import { useEffect, useRef } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionGroup } from '@/ui/buttons/action-group'
import { Touchable } from '@/ui/buttons/touchable'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { showConfirm } from '@/ui/sheets/confirm'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { SettingsFrame } from '../settings-frame'
import { useSettingsDeviceDirectory } from './self-device-name'
import { useRenameSelfDevice } from './use-rename-self-device'

const MAX_NAME_LENGTH = 64
const ID = 'settings.renameSelfDevice'

/**
 * Taken from the hook's result, so the field and the guard follow its shape without a second
 * declaration.
 */
type Rename = ReturnType<typeof useRenameSelfDevice>

/** Gives this device the name under which the others show it. */
export function RenameSelfDeviceScreen() {
  const { t } = useTranslation()
  const router = useRouter()
  // Called for its effect, which asks the cloud for the present name and puts it in a shared
  // store; the returned value isn't needed here.
  useSettingsDeviceDirectory()
  const rename = useRenameSelfDevice()
  const { isDone, pending } = rename
  useKeepUnsavedName(rename)
  useEffect(() => {
    // `isDone` also lifts the hold on a changed name in `useKeepUnsavedName`, so going back after
    // success isn't met with the question about discarding.
    if (isDone) goBackGuarded(router, '/settings')
  }, [isDone, router])
  // `pending` is null at rest and otherwise names the running request. That way only the button
  // that was pressed shows progress, while reset is disabled during either.
  const isBusy = pending !== null
  return (
    <SettingsFrame title={t('settings.deviceNameEditor.screenTitle')} testID={ID}>
      <NameField rename={rename} />
      <MainWindowActionGroup
        testID={`${ID}.actions`}
        primaryActions={[
          {
            label: t('devices.common.save'),
            tone: 'primary',
            busy: pending === 'rename',
            disabled: !rename.canSave,
            onPress: rename.save,
            testID: `${ID}.save`,
          },
        ]}
        secondaryActions={[
          {
            label: t('settings.deviceNameEditor.resetAction'),
            accessibilityLabel: t('settings.deviceNameEditor.resetAccessibility'),
            busy: pending === 'reset',
            disabled: isBusy,
            onPress: rename.reset,
            testID: `${ID}.reset`,
          },
        ]}
      />
    </SettingsFrame>
  )
}

/**
 * The input with its clear button, and below it one line of text: the message if there is one,
 * otherwise the standing explanation. Only an error takes the alert role and the error colour.
 */
function NameField({ rename }: { rename: Rename }) {
  const { text, type, message, save, pending } = rename
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // The input can't be edited during a request, and the clear button goes away with it, as it
  // would change the text too.
  const isBusy = pending !== null
  return (
    <View style={styles.group}>
      <View style={styles.frame}>
        <TextInput
          autoFocus
          selectTextOnFocus
          accessibilityLabel={t('settings.deviceNameEditor.screenTitle')}
          editable={!isBusy}
          maxLength={MAX_NAME_LENGTH}
          onChangeText={type}
          onSubmitEditing={save}
          placeholder={t('settings.deviceNameEditor.placeholder')}
          placeholderTextColor={colors.textPlaceholder}
          returnKeyType="done"
          style={styles.input}
          submitBehavior="submit"
          testID={`${ID}.input`}
          value={text}
        />
        {text !== '' && !isBusy ? (
          <Touchable
            accessibilityLabel={t('settings.deviceNameEditor.clearAccessibility')}
            onPress={() => type('')}
            style={styles.clear}
            testID={`${ID}.clear`}
          >
            <X size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          </Touchable>
        ) : null}
      </View>
      {message ? (
        <Text
          accessibilityLiveRegion="polite"
          accessibilityRole={message.kind === 'error' ? 'alert' : undefined}
          style={[styles.note, message.kind === 'error' && styles.error]}
          testID={`${ID}.message`}
        >
          {message.text}
        </Text>
      ) : (
        <Text style={styles.note}>{t('settings.about.deviceNameDetail')}</Text>
      )}
    </View>
  )
}

/** A name that was typed is not lost by a slip of the finger, and no request is left behind. */
function useKeepUnsavedName({ isChanged, isDone, pending }: Rename): void {
  const { t } = useTranslation()
  // A ref, since it must hold at once: a second attempt to leave while the question is open would
  // otherwise open another.
  const isAsking = useRef(false)
  const isBusy = pending !== null
  // Holds the screen during a request, whatever the text, and at rest only for a change that isn't
  // saved. An untouched name lets the screen go without a question.
  usePreventRemove(isBusy || (isChanged && !isDone), ({ repeat }) => {
    // During a request the attempt is simply dropped, with no question, as there is nothing to
    // choose until the answer comes.
    if (isBusy || isAsking.current) return
    isAsking.current = true
    void showConfirm({
      title: t('settings.deviceNameEditor.discardTitle'),
      message: t('settings.deviceNameEditor.discardBody'),
      cancelLabel: t('settings.deviceNameEditor.keepEditing'),
      confirmLabel: t('settings.deviceNameEditor.discardConfirm'),
      destructive: true,
      cancelable: true,
    }).then((isLeaving) => {
      // Reset for either answer, so that after choosing to keep editing the next attempt asks
      // again.
      isAsking.current = false
      // Carries out the very navigation that was held back, so the user ends up where they were
      // heading.
      if (isLeaving) repeat()
    })
  })
}

/**
 * The frame draws the pill and the input fills it beside the clear button. `flex: 1` with
 * `minWidth: 0` keeps a long name from pushing that button out of the frame.
 */
const createStyles = (colors: Palette) =>
  ({
    group: { gap: spacing.sm },
    frame: {
      minHeight: 48,
      flexDirection: 'row',
      alignItems: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    input: {
      ...textStyles.body,
      flex: 1,
      minWidth: 0,
      minHeight: 48,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      color: colors.textPrimary,
    },
    clear: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
    note: { ...textStyles.footnote, paddingHorizontal: spacing.md, color: colors.textSecondary },
    error: { color: colors.errorText },
  }) as const
