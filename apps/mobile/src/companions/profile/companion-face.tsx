/*
 * Draws the head of the sheet: the avatar as a button, the name below it and a short description
 * if there is one. The texts come from resource.display and are resolved for the user's language;
 * what a press does is up to the caller.
 */
import { View } from 'react-native'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteResource } from '@/resources/remote-resource'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface FaceProps {
  resource: RemoteResource
  deviceId: string
  online: boolean
  disabled: boolean
  /**
   * Without it the picture is still drawn, but a press has nothing to call.
   */
  onPress?(): void
}

/** Whom the sheet is about; a press leads to its picture. */
export function CompanionFace({ resource, deviceId, online, disabled, onPress }: FaceProps) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { title, subtitle, avatar } = resource.display
  const name = resolveRemoteText(title, language)
  const about = resolveRemoteText(subtitle, language)
  // The button is labelled after the page it opens and not after the companion, whose name follows
  // as a header of its own.
  return (
    <View style={styles.face}>
      <Touchable
        accessibilityLabel={t('devices.companionProfile.pages.avatar')}
        disabled={disabled}
        disabledStyle={null}
        onPress={onPress}
        testID="companion.profile.open.avatar"
      >
        <RemoteCompanionAvatar framed {...{ avatar, name, deviceId, online }} size={72} />
      </Touchable>
      <Text accessibilityRole="header" numberOfLines={2} style={styles.name}>
        {name}
      </Text>
      {about ? (
        <Text numberOfLines={3} style={styles.about}>
          {about}
        </Text>
      ) : null}
    </View>
  )
}

/**
 * alignItems centres only the boxes, so the two texts need textAlign as well; without it the lines
 * of a wrapped name would not be centred against each other.
 */
const createStyles = (colors: Palette) =>
  ({
    face: { alignItems: 'center', paddingVertical: spacing.sm },
    name: {
      ...textStyles.title,
      fontWeight: fontWeight.semibold,
      color: colors.textPrimary,
      textAlign: 'center',
      paddingTop: spacing.md,
    },
    about: { ...textStyles.bodySmall, color: colors.textSecondary, textAlign: 'center' },
  }) as const
