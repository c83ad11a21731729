/*
 * Draws who a relay is: a round badge, its name and its address. The plain identity is the
 * building block, and the one for account offers puts a note below it that names the managing
 * device. The badge is also used on its own by other steps of joining.
 */
import { type LucideIcon, Server } from 'lucide-react-native'
import { View } from 'react-native'
import type { RelayAccountOffer } from 'tamber-shared/own-relay/relay-account-offers'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

/**
 * Width and height share this value, which together with the pill radius makes the badge a circle.
 */
const BADGE = 48

/** A sign in a circle, above a heading. */
export function RoundBadge({ icon: Sign, color }: { icon: LucideIcon; color?: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Hidden from screen readers, since the sign only decorates the text beside it.
  return (
    <View aria-hidden style={styles.badge}>
      <Sign size={iconSize.action} strokeWidth={iconStroke.regular} color={color ?? colors.textPrimary} />
    </View>
  )
}

/** Whose relay it is, in the relay's own words, and where it really stands. */
export function RelayIdentity({ info: { name }, baseUrl }: { info: { name: string }; baseUrl: string }) {
  // Only the name is taken from info, so a relay's own info and an account offer both fit. The
  // address comes separately because the caller knows it from the link or the offer.
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.identity}>
      <RoundBadge icon={Server} />
      <View style={styles.words}>
        <Text accessibilityRole="header" style={styles.name}>
          {name}
        </Text>
        <Text selectable style={styles.address} testID="relayJoin.address">
          {baseUrl}
        </Text>
      </View>
    </View>
  )
}

/**
 * The offer serves as info by its name, while ownerDeviceName tells the user on which device this
 * relay is managed.
 */
export function AccountRelayIdentity({ offer }: { offer: RelayAccountOffer }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.offered}>
      <RelayIdentity info={offer} baseUrl={offer.baseUrl} />
      <Text style={styles.note}>{t('relay.settings.accountManagedOn', { device: offer.ownerDeviceName })}</Text>
    </View>
  )
}

/**
 * In words, flex with a minWidth of 0 lets a long name or address wrap beside the badge instead of
 * pushing out of the row.
 */
const createStyles = (colors: Palette) =>
  ({
    badge: {
      width: BADGE,
      height: BADGE,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    identity: { flexDirection: 'row', alignItems: 'center', gap: spacing.lg },
    words: { flex: 1, minWidth: 0 },
    name: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    address: { ...textStyles.footnote, color: colors.textSecondary },
    offered: { gap: spacing.md },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
