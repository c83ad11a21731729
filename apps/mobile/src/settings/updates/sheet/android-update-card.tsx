/*
 * Draws the card for one Android update from the installer's state. The phase and progress are
 * first turned into a plain description of what to show, and the parts below draw from that
 * without looking at the phase. The buttons call the installer directly, so the card takes no
 * callbacks and keeps no state of its own.
 */
import { Image } from 'expo-image'
import { CircleAlert, CircleCheck, ShieldCheck } from 'lucide-react-native'
import { ScrollView, StyleSheet, View } from 'react-native'
import { APP_BINARY_VERSION } from '@/auth/build-config'
import { useTranslation } from '@/i18n/use-translation'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { type AndroidInstallState, androidInstaller } from '../installer/android-installer'
import { type AndroidUpdatePresentation, presentAndroidUpdate } from './android-update-presentation'
import { ProgressTrack } from './progress-track'

/**
 * Metro finds the image through this literal path while bundling, so the path cannot be put
 * together at run time.
 */
const APP_ICON = require('../../../../assets/icon.png')

/** One update on its way to the device: what it brings, how far it has come, and what can be done. */
export function AndroidUpdateCard({ state }: { state: AndroidInstallState }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const shown = presentAndroidUpdate(state.phase, state.progress)
  // Trimming turns notes made of nothing but blanks into an empty text, which hides the heading
  // and the box just as missing notes or a missing target do.
  const notes = state.target?.releaseNotes?.trim()
  return (
    <View style={styles.card} testID="update.android.card">
      <Header version={state.target?.version ?? ''} />
      {notes ? (
        <View>
          <Text style={styles.small}>{t('update.android.notesLabel')}</Text>
          <ScrollView style={styles.notes}>
            <Text style={styles.body}>{notes}</Text>
          </ScrollView>
        </View>
      ) : null}
      <View accessibilityLiveRegion="polite" style={styles.news}>
        {shown.note ? <Note note={shown.note} /> : null}
        {shown.progress ? <Progress {...shown.progress} /> : null}
        {shown.ready ? <ReadyLine /> : null}
      </View>
      <Actions shown={shown} />
    </View>
  )
}

function Header({ version }: { version: string }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Both versions are named only when the running one is known and differs: 1.4.0 with 1.5.0 on
  // offer shows the change, while a new build of 1.4.0 shows that number once.
  const isOther = APP_BINARY_VERSION !== '' && APP_BINARY_VERSION !== version
  return (
    <View style={styles.header}>
      <Image aria-hidden source={APP_ICON} style={styles.icon} />
      <View style={styles.fill}>
        <Text numberOfLines={2} style={styles.title}>
          {DISPLAY_BRAND_NAME}
        </Text>
        <Text numberOfLines={1} style={styles.small}>
          {isOther
            ? t('update.android.versionChange', { current: APP_BINARY_VERSION, version })
            : t('update.android.version', { version })}
        </Text>
      </View>
    </View>
  )
}

/**
 * Links each note to its part of the translation keys. They differ for error, whose texts are
 * failedTitle and failedBody; the literal types let t check the composed keys.
 */
const NOTE_TEXTS = { permission: 'permission', denied: 'denied', error: 'failed' } as const

function Note({ note }: { note: NonNullable<AndroidUpdatePresentation['note']> }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Both permission notes share the shield; an error has its own icon and colour.
  const Icon = note === 'error' ? CircleAlert : ShieldCheck
  const key = NOTE_TEXTS[note]
  // The test id carries the note itself and not the text key, so a failure is found under
  // note.error.
  return (
    <View style={styles.note} testID={`update.android.note.${note}`}>
      <Icon
        size={iconSize.lg}
        strokeWidth={iconStroke.regular}
        color={note === 'error' ? colors.errorText : colors.statusAwaiting}
      />
      <View style={styles.fill}>
        <Text style={styles.noteTitle}>{t(`update.android.${key}Title`)}</Text>
        <Text style={styles.small}>{t(`update.android.${key}Body`)}</Text>
      </View>
    </View>
  )
}

/**
 * The percentage appears only during a download of known size. It is rounded down, so 0.999 reads
 * 99 and 100 has to wait for the full share. An install shows a full bar without a number, and a
 * null value leaves the moving bar alone with its label. The text takes the value as it comes, so
 * it must lie between 0 and 1.
 */
function Progress({ value, label }: NonNullable<AndroidUpdatePresentation['progress']>) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View style={styles.progress} testID="update.android.progress">
      <ProgressTrack value={value} />
      <View style={styles.line}>
        <Text style={styles.small}>{t(`update.android.${label}`)}</Text>
        {label === 'downloading' && value !== null ? (
          <Text style={styles.small}>{t('update.android.percent', { percent: Math.floor(value * 100) })}</Text>
        ) : null}
      </View>
    </View>
  )
}

/**
 * The text fills the rest of the row, so a long translation wraps beside the icon.
 */
function ReadyLine() {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View style={styles.ready}>
      <CircleCheck size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.statusDone} />
      <Text style={[styles.body, styles.fill]}>{t('update.android.ready')}</Text>
    </View>
  )
}

/**
 * The dismiss button is there in each phase and calls close under either wording. The primary
 * button likewise calls retry whether it says update, grant, install or retry, so the installer
 * has to tell from its own phase what comes next. Its functions are handed over unbound and must
 * work without this. In React Native, 0 lines means no limit, which leaves room for long labels.
 */
function Actions({ shown }: { shown: AndroidUpdatePresentation }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { primary } = shown
  return (
    <View>
      <View style={styles.actions}>
        <MainWindowActionButton
          grow
          numberOfLines={0}
          action={{
            label: t(shown.dismiss === 'cancel' ? 'update.android.cancel' : 'update.later'),
            onPress: androidInstaller.close,
            testID: 'update.android.cancel',
          }}
        />
        {primary ? (
          <MainWindowActionButton
            grow
            numberOfLines={0}
            action={{
              tone: 'primary',
              label: t(`update.android.${primary.label}`),
              busy: primary.busy,
              onPress: androidInstaller.retry,
              testID: 'update.android.retry',
            }}
          />
        ) : null}
      </View>
      {shown.browser ? (
        <Touchable onPress={androidInstaller.browser} style={styles.browser} testID="update.android.browser">
          <Text style={styles.browserLabel}>{t('update.android.browser')}</Text>
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * The literal types from as const are needed because React Native's styles do not accept a plain
 * string for values such as row or center. A minWidth of 0 lets text shrink inside its row instead
 * of pushing past it. Tabular digits keep the percentage from jittering as it counts, and the
 * height limit makes long notes scroll while the buttons stay within reach.
 */
const createStyles = (colors: Palette) =>
  ({
    card: { gap: spacing.lg, paddingTop: spacing.md },
    header: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    icon: {
      width: 48,
      height: 48,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    fill: { flex: 1, minWidth: 0 },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    small: { ...textStyles.footnote, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
    body: { ...textStyles.bodySmall, color: colors.textPrimary },
    notes: { maxHeight: 160, marginTop: spacing.xs },
    news: { gap: spacing.md },
    note: { flexDirection: 'row', gap: spacing.md },
    noteTitle: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    progress: { gap: spacing.sm },
    line: { flexDirection: 'row', justifyContent: 'space-between' },
    ready: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    actions: { flexDirection: 'row', gap: spacing.sm },
    browser: { minHeight: 44, alignItems: 'center', justifyContent: 'center', marginTop: spacing.xs },
    browserLabel: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.cta },
  }) as const
