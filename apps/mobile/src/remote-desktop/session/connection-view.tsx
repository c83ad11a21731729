/*
 * Draws the card that stands over the picture area while a session connects, reconnects or has
 * failed. It works from the shared session state alone: the failure picks the sentence and the
 * button, and whether a picture is present picks the layout. Its button goes back into the
 * connection through retry, and for missing permissions it embeds a guide that retries by itself
 * once they are granted. With a lease, a picture and no failure it renders nothing.
 */
import { Monitor, Smartphone } from 'lucide-react-native'
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { failureTextKey } from '../viewing/failures'
import { PermissionGuide } from './permission-guide'
import { useDesktopSession } from './session-context'

/**
 * How long one unbroken wait may last before the card adds that it is taking long.
 */
const LONG_MS = 10_000

/** How far the connection is, and what to do when it stands still. Gone once the present picture is there. */
export function ConnectionView() {
  const { state, deviceName, subject, request, connection } = useDesktopSession()
  const { status, failure, hasPicture, capabilities } = state
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // A lease alone does not end the wait: until the first picture is there the card goes on showing
  // progress. A failure ends it at once, since then somebody has to act.
  const isWaiting = failure === null && (state.lease === null || !hasPicture)
  const [takesLong, setTakesLong] = useState(false)
  // The effect depends on isWaiting only, so the ten seconds cover the whole wait. Getting the
  // lease after 4 seconds does not start them again; if no picture follows, the hint comes 6
  // seconds later. A failure or a finished wait clears the timer and the hint, and the next wait
  // counts from zero.
  useEffect(() => {
    setTakesLong(false)
    if (!isWaiting) return
    const timer = setTimeout(() => setTakesLong(true), LONG_MS)
    return () => clearTimeout(timer)
  }, [isWaiting])
  // This return has to stay below the hooks above, which must run in the same order on each
  // render.
  if (!isWaiting && failure === null) return null
  const Icon = subject.screen ? Smartphone : Monitor
  // Taking over is offered only if the computer reports that it can do it. The same flag chooses
  // the sentence, the button's label and the argument of retry, so what is offered and what is
  // asked stay in step.
  const mayTakeOver = failure === 'connectionBusy' && capabilities?.connectionTakeover === true
  // Failures that are not listed here fall back to the plain connect label.
  const buttonKeys: Record<string, string> = {
    connectionBusy: mayTakeOver ? 'takeoverConnection' : 'connect',
    disabled: 'reconnectAfterPermissions',
    permissionHint: 'reconnectAfterPermissions',
  }
  // With a picture still on show, the card moves to the top, gets a translucent background and
  // drops the icon and names, so that the picture stays visible behind it. The overlay covers the
  // whole area, and box-none lets touches beside the card reach what lies below.
  return (
    <View pointerEvents="box-none" style={[styles.overlay, hasPicture && styles.above]}>
      <View style={[styles.card, hasPicture && styles.floating]} testID="remoteDesktop.connection">
        {hasPicture ? null : (
          <>
            <Icon size={iconSize.hero} strokeWidth={iconStroke.thin} color={colors.textSecondary} />
            <Text numberOfLines={2} style={styles.name}>
              {subject.screen ? t('remoteDesktop.liveScreenTitle') : deviceName}
            </Text>
            {subject.screen ? <Text style={styles.text}>{deviceName}</Text> : null}
          </>
        )}
        {failure === null ? (
          <View style={styles.progress} testID="remoteDesktop.connectingStatus">
            <Spinner color={colors.textSecondary} size={iconSize.glyph} />
            <Text accessibilityLiveRegion="polite" style={styles.text}>
              {t(`remoteDesktop.${status === 'reconnecting' ? 'reconnecting' : 'connecting'}`)}
            </Text>
          </View>
        ) : (
          <>
            <Text accessibilityRole="alert" style={styles.text} testID="remoteDesktop.failure">
              {t(mayTakeOver ? 'remoteDesktop.connectionBusyTakeover' : failureTextKey(failure))}
            </Text>
            {failure === 'permissionHint' ? (
              <View style={styles.guide}>
                <PermissionGuide
                  initial={capabilities?.permissions}
                  request={request}
                  onReady={() => connection.retry()}
                />
              </View>
            ) : null}
            <MainWindowActionButton
              action={{
                ...{ label: t(`remoteDesktop.${buttonKeys[failure] ?? 'connect'}`), tone: 'primary' },
                ...{ onPress: () => connection.retry(mayTakeOver), testID: 'remoteDesktop.retry' },
              }}
            />
          </>
        )}
        {takesLong && !hasPicture ? <Text style={styles.text}>{t('remoteDesktop.connectionTakingLong')}</Text> : null}
      </View>
    </View>
  )
}

/**
 * The overlay centres the card by default; the style named above overrides only its vertical place
 * and top padding, so it has to come later in the style list.
 */
const createStyles = (colors: Palette) =>
  ({
    overlay: { position: 'absolute', inset: 0, alignItems: 'center', justifyContent: 'center', padding: spacing.xl },
    above: { justifyContent: 'flex-start', paddingTop: 64 },
    card: { alignItems: 'center', gap: spacing.md, width: '100%', maxWidth: 360 },
    floating: { padding: spacing.lg, borderRadius: radius.container, backgroundColor: colors.surfaceTranslucent },
    guide: { alignSelf: 'stretch' },
    name: { ...textStyles.title, fontWeight: fontWeight.semibold, textAlign: 'center', color: colors.textPrimary },
    progress: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    text: { ...textStyles.bodySmall, textAlign: 'center', color: colors.textSecondary },
  }) as const
