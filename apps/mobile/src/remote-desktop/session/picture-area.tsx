/*
 * Hosts the embedded page that draws the computer's picture and lays the connection card, the back
 * button and the view-only note over it. Messages from the page are parsed and handed to the
 * connection, while settings travel the other way as commands through send. On a folded phone with
 * a device skin the page is fitted into a drawn bezel; otherwise it fills the area.
 */
import { ChevronLeft } from 'lucide-react-native'
import { useEffect, useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Text } from '@/ui/text/text'
import { FoldDesktopBezel } from '../fold/fold-bezel'
import { retroDesktopViewport } from '../fold/fold-layout'
import { isDeviceSkin } from '../fold/skins'
import { floatingChoices, foldSkinChoice, mouseButtonsChoice } from '../preferences/stored-choices'
import { remoteDesktopViewerHtml } from '../viewer/viewer-html'
import { readViewerNews } from '../viewer/viewer-news'
import { ConnectionView } from './connection-view'
import { RemoteDesktopNetworkStatus } from './network-status'
import { useDesktopSession } from './session-context'

/** The computer's picture, and what is written over it. */
export function PictureArea() {
  const { page, connection, state, deviceName, subject, send, open, layout, onBack } = useDesktopSession()
  const { lease, hasPicture, isConnecting } = state
  // True both when viewing only was asked for and when the computer says that it cannot be
  // controlled. While capabilities are unknown, the second half does not count.
  const looksOn = state.viewOnly || state.capabilities?.canControl === false
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Memoised because a new HTML text would be a new source for the page; only a change of colours
  // may cause that.
  const html = useMemo(() => remoteDesktopViewerHtml(colors.surface, colors.textPrimary), [colors])
  const skin = useStore(foldSkinChoice)
  usePageControls()

  // The fold's media area is moved to 0, 0, because the bezel and the page are placed relative to
  // this view and not to the window.
  const region = layout.fold && { ...layout.fold.media, x: 0, y: 0 }
  // Width over height of the leased display, so 1920 by 1080 gives about 1.78. Without a lease it
  // is undefined and the viewport is worked out without it.
  const aspect = lease ? lease.display.width / lease.display.height : undefined
  const viewport = region && isDeviceSkin(skin) ? retroDesktopViewport(region, skin, region, aspect) : null
  // Null outside a device skin, and the page then falls back to filling the whole area.
  const place = viewport && {
    ...{ position: 'absolute' as const, left: viewport.x, top: viewport.y },
    ...{ width: viewport.width, height: viewport.height },
  }
  // The controls of a device have a way back of their own.
  const hasBack = !subject.screen || !hasPicture || isConnecting || state.failure !== null
  // The page's wrapper has a fixed key and only its style changes, so it stays mounted when the
  // bezel comes or goes. Mounting it anew would load the viewer again. The back button, for its
  // part, is left out only for a live screen whose picture runs without failure or connecting.
  return (
    <View style={styles.fill}>
      {region && viewport && isDeviceSkin(skin) ? (
        <FoldDesktopBezel region={region} skin={skin} viewport={viewport} />
      ) : null}
      <View key="picture" style={place ?? StyleSheet.absoluteFill}>
        <EmbeddedPage
          ref={page}
          isolated
          playsSound
          source={{ html }}
          title={deviceName}
          onMessage={(text) => {
            // Text that cannot be read as viewer news is dropped here and does not reach the
            // connection.
            const news = readViewerNews(text)
            if (news) connection.handleNews(news)
          }}
          onError={() => connection.viewerLost()}
          style={styles.fill}
          testID="remoteDesktop.viewer"
        />
      </View>
      {lease && !subject.screen && !layout.landscape && open !== 'operations' ? (
        <RemoteDesktopNetworkStatus picture={connection.picture} send={send} />
      ) : null}
      <ConnectionView />
      {hasBack ? (
        <View style={styles.back} testID="remoteDesktop.backPosition">
          <HomeHeaderGlassButton
            accessibilityLabel={t('remoteDesktop.back')}
            onPress={onBack}
            testID="remoteDesktop.back"
          >
            <ChevronLeft size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
          </HomeHeaderGlassButton>
        </View>
      ) : null}
      {lease && looksOn ? <Text style={styles.viewOnly}>{t('remoteDesktop.viewOnly')}</Text> : null}
    </View>
  )
}

/** The page draws some controls itself. It forgets them whenever it begins anew. */
function usePageControls(): void {
  // Sends the page its mouse button and picture-in-picture settings, each from an effect of its
  // own, so a change in one does not resend the other. Both also depend on viewerLoads, which is
  // not used inside them: when it changes, the current settings are sent again to the newly loaded
  // page.
  const { state, subject, send, open, isInputAllowed } = useDesktopSession()
  const { t } = useTranslation()
  const { viewerLoads, capabilities } = state
  // The buttons need all four: the stored wish, permitted input, no open panel and a computer
  // instead of a live screen. Opening a panel therefore hides them without touching the stored
  // choice.
  const hasButtons = useStore(mouseButtonsChoice) && isInputAllowed && open === 'nothing' && !subject.screen
  // Live screens and whole desktops keep separate choices, so allowing the small window for one
  // leaves the other as it was.
  const floats = useStore(subject.screen ? floatingChoices.liveScreen : floatingChoices.desktop)
  // The wish alone is not enough: until the computer reports background viewing, the page is told
  // that floating is off.
  const mayFloat = floats && capabilities?.backgroundViewing === true
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page that has begun anew has to be told again
  useEffect(() => {
    const [left, right, wheel] = ['leftClick', 'rightClick', 'mouseWheel'].map((key) => t(`remoteDesktop.${key}`))
    // Sent also when the buttons are off, since the page needs the disabling command to remove
    // buttons it already shows.
    send({
      type: 'mouseButtons',
      enabled: hasButtons,
      labels: { left: left ?? '', right: right ?? '', wheel: wheel ?? '' },
    })
  }, [send, t, hasButtons, viewerLoads])
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same
  useEffect(() => {
    send({ type: 'pipPolicy', enabled: mayFloat, label: t('remoteDesktop.openPictureInPicture') })
  }, [send, t, mayFloat, viewerLoads])
}

/**
 * The back button and the note are positioned absolutely, so they take no room from the picture
 * and do not move it when they appear.
 */
const createStyles = (colors: Palette) =>
  ({
    fill: { flex: 1, minWidth: 0, minHeight: 0 },
    back: {
      position: 'absolute',
      top: spacing.xs,
      left: spacing.xs,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceTranslucent,
    },
    viewOnly: {
      ...textStyles.footnote,
      position: 'absolute',
      left: spacing.md,
      bottom: spacing.sm,
      color: colors.textSecondary,
    },
  }) as const
