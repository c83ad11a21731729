/*
 * Draws the square in which a code appears and turns a touch on it into a position in the picture.
 * Until there is a picture to show, the square holds a spinner, or a retry button after a failure.
 * A press takes two steps: the press-in stores the position as fractions, and the completed press
 * hands them to `view.tap`.
 */
import { useRef } from 'react'
import { Image, Pressable, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'
import type { InputHandoffQrView } from './use-input-handoff-qr'

/** The code as the computer shows it, as large as fits; a touch on it lands at the same place there. */
export function InputHandoffQrCode({ view, side }: { view: InputHandoffQrView; side: number }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  // In the browser the press itself no longer knows where it began.
  const touched = useRef({ x: Number.NaN, y: Number.NaN })
  const { picture, state } = view
  const square = { width: side, height: side, alignSelf: 'center', borderRadius: radius.control } as const
  // While a tap is being sent the picture stays, dimmed and disabled; in the other states the
  // placeholder keeps the same square, so the layout doesn't jump.
  if (!picture || (state !== 'shown' && state !== 'sending')) {
    return (
      <View
        style={[
          square,
          { alignItems: 'center', justifyContent: 'center', backgroundColor: colors.surfaceChip, gap: 8 },
        ]}
      >
        {state === 'failed' ? (
          <MainWindowActionButton
            action={{
              ...{ label: t('interaction.inputHandoff.qr.failed'), onPress: view.load },
              testID: 'interaction.inputHandoff.qr.retry',
            }}
          />
        ) : (
          <>
            <Spinner size={20} color={colors.textSecondary} />
            <Text style={styles.hint}>{t('interaction.inputHandoff.qr.loading')}</Text>
          </>
        )}
      </View>
    )
  }
  // The longer side fills the square and the shape is kept. With a side of 300, a picture of 800
  // by 400 gets the scale 0.375 and is drawn at 300 by 150.
  const scale = side / Math.max(picture.width, picture.height)
  const size = { width: picture.width * scale, height: picture.height * scale }
  return (
    <Pressable
      accessibilityLabel={t('interaction.inputHandoff.qr.alt')}
      accessibilityRole="imagebutton"
      disabled={state !== 'shown'}
      onPressIn={({ nativeEvent: { locationX, locationY } }) => {
        // Divided by the drawn size, so the result doesn't depend on the scale: a touch at 150, 75
        // on a picture drawn at 300 by 150 gives 0.5, 0.5. The image takes no pointer events
        // itself, so the position is measured from the pressable, which has the same size.
        touched.current = { x: locationX / size.width, y: locationY / size.height }
      }}
      onPress={() => {
        const { x, y } = touched.current
        if (Number.isFinite(x) && Number.isFinite(y)) view.tap(x, y)
      }}
      style={[square, size, state !== 'shown' && { opacity: 0.5 }]}
      testID="interaction.inputHandoff.qr.code"
    >
      <Image
        source={{ uri: `data:${picture.mime};base64,${picture.data}` }}
        style={{ ...size, pointerEvents: 'none' }}
      />
    </Pressable>
  )
}
