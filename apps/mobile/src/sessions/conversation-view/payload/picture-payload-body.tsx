/*
 * Shows a media payload's picture fitted whole into the space there is, with a spinner while it
 * loads and a text when it fails. The state comes from a hook, and errors of the image view are
 * reported back to that hook.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'
import { Text } from '@/ui/text/text'
import type { MediaPayload } from '../../presentation/messages/message-payload'
import { useShownPicture } from '../media/use-shown-picture'
import type { PayloadBodyLayout } from '../view-layouts'

/** A picture as large as the screen lets it be. */
export function PicturePayloadBody({ payload, layout }: { payload: MediaPayload; layout: PayloadBodyLayout }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  // `shown` is 'loading', 'failed' or an object with the `uri` to draw. Both words have to be
  // ruled out before `uri` is read, which is why the image is the last branch below.
  const [shown, noteFailed] = useShownPicture(payload.media, { wanted: true })
  return (
    <View
      style={{ flex: 1, alignItems: 'center', justifyContent: 'center', padding: layout.bodyPadding }}
      testID="message.picturePayloadBody"
    >
      {shown === 'loading' ? (
        <Spinner size={iconSize.lg} color={colors.textTertiary} />
      ) : shown === 'failed' ? (
        <Text style={{ ...textStyles.bodySmall, color: colors.textSecondary }}>{t('message.lightbox.loadFailed')}</Text>
      ) : (
        <DeviceImage
          accessibilityLabel={payload.title}
          contentFit="contain"
          onError={noteFailed}
          style={{ width: '100%', height: '100%' }}
          uri={shown.uri}
        />
      )}
    </View>
  )
}
