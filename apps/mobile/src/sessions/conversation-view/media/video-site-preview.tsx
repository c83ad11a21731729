/*
 * Draws a video's poster and swaps it for the site's embedded player when tapped. One flag,
 * isPlaying, decides which of the two is mounted, and it is also passed to the counter of web
 * views. An error of the page or the loss of focus clears the flag and brings the poster back. The
 * link to the video's own page stays below in both states.
 */
import { Image } from 'expo-image'
import { useCallback, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { allowWebsiteNavigation } from '@/lib/website-address'
import { openUrl } from '@/platform/device/links'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { Text } from '@/ui/text/text'
import { useCountedWebView } from '../../render-metrics'
import type { YoutubeVideoReference } from '../../rich-text/markdown/video-links'

/**
 * The player's height is 9/16 of the measured width but at least this: a width of 320 would give
 * 180 and becomes 200, while 400 gives 225.
 */
const LEAST_HEIGHT = 200

/** A film of a public video site: its picture, and once tapped the site's own player, for as long as the screen is in front. */
export function VideoSitePreview({ video, title }: { video: YoutubeVideoReference; title: string }) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const [isPlaying, setPlaying] = useState(false)
  // Zero until the first layout, when the least height stands in for the computed one.
  const [width, setWidth] = useState(0)
  // Kept the same across renders, so that the focus callback built on it stays the same too and a
  // mere redraw gives no cause to run its cleanup.
  const end = useCallback(() => setPlaying(false), [])
  // Does nothing on gaining focus. It returns end as the cleanup, which stops the player when the
  // screen loses focus.
  useFocusEffect(useCallback(() => end, [end]))
  useCountedWebView('media', isPlaying)
  return (
    <View onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)} style={styles.card}>
      {isPlaying ? (
        <EmbeddedPage
          source={{ url: video.embed, namesApp: true }}
          allowNavigation={({ url }) => allowWebsiteNavigation(url)}
          onMessage={ignore}
          onError={end}
          isolated
          title={title}
          style={[styles.player, { height: Math.max(LEAST_HEIGHT, (width * 9) / 16) }]}
          testID="message.videoSitePlayer"
        />
      ) : (
        <Touchable accessibilityLabel={t('message.richAnswer.playVideo')} onPress={() => setPlaying(true)}>
          <Image source={video.poster} accessibilityLabel={title} contentFit="contain" style={styles.poster} />
          <Text style={styles.text}>{t('message.richAnswer.playVideo')}</Text>
        </Touchable>
      )}
      <Touchable accessibilityRole="link" onPress={() => openUrl(video.watch).catch(ignore)} style={styles.link}>
        <Text style={[styles.text, styles.linkText]}>{t('message.richAnswer.openVideoSource')}</Text>
      </Touchable>
    </View>
  )
}

/**
 * Declared below its use, which works because the component reads it when rendering, after the
 * module has been evaluated.
 */
const ignore = () => undefined

const createStyles = (colors: Palette) =>
  ({
    card: { width: '100%' },
    player: { width: '100%', backgroundColor: colors.surface },
    poster: { width: '100%', aspectRatio: 16 / 9 },
    text: { ...textStyles.footnote, color: colors.textPrimary },
    link: { minHeight: 44, justifyContent: 'center' },
    linkText: { textDecorationLine: 'underline' },
  }) as const
