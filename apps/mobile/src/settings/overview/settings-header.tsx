/*
 * Draws the head of the settings: picture, name, a second line and the state of the relay. The
 * texts and the tone come ready from useSettingsOverview, while the picture and the organisation
 * are read from the signed-in user directly. The component keeps no state of its own and follows
 * what the hooks return.
 */
import { View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { StatusDot } from '@/ui/notices/status-dot'
import { MobileUserAvatar } from '@/ui/pictures/user-avatar'
import { Text } from '@/ui/text/text'
import { useSettingsOverview } from './use-settings-overview'

/** Whose settings these are, and whether the computers can be reached. */
export function SettingsHeader() {
  const styles = useThemedStyles(createStyles)
  const { user } = useAuth()
  // The email is absent when it already serves as the name. Without an organisation there is then
  // no second line at all.
  const { name, email, relayLabel, relayDetail, relayTone } = useSettingsOverview().header
  // Whoever works for two organisations must see for which one now.
  const account = user?.orgName || email
  return (
    <View style={styles.header} testID="settings.header">
      <MobileUserAvatar name={name} imageUrl={user?.avatar} size="large" />
      <View style={styles.texts}>
        <Text numberOfLines={1} style={styles.name}>
          {name}
        </Text>
        {account ? (
          <Text numberOfLines={1} style={styles.small}>
            {account}
          </Text>
        ) : null}
        <View style={styles.relay} testID="settings.relay">
          <View style={styles.dot}>
            <StatusDot tone={relayTone} pulsing={relayTone === 'busy'} />
          </View>
          <Text style={[styles.small, styles.relayText]}>{`${relayLabel} · ${relayDetail}`}</Text>
        </View>
      </View>
    </View>
  )
}

/**
 * The zero minWidth lets the column of texts get narrower than a long name, which is then cut to
 * its one line. The relay text may wrap, so the dot sits in a box as high as one footnote line and
 * stays level with the first.
 */
const createStyles = (colors: Palette) =>
  ({
    header: { flexDirection: 'row', alignItems: 'center', gap: spacing.lg, paddingHorizontal: spacing.md },
    texts: { flex: 1, minWidth: 0 },
    name: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    small: { ...textStyles.footnote, color: colors.textSecondary },
    relay: { flexDirection: 'row', gap: spacing.sm, paddingTop: spacing.xs },
    dot: { height: textStyles.footnote.lineHeight, justifyContent: 'center' },
    relayText: { flex: 1 },
  }) as const
