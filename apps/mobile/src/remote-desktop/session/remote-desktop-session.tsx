import { ChevronLeft } from 'lucide-react-native'
import { useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { remotePresentation } from '@/platform/device/remote-presentation'
import { EmbeddedPage } from '@/platform/views/embedded-page'
import type { EmbeddedPageHandle } from '@/platform/views/embedded-page-types'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { AboveKeyboard } from '@/ui/keyboard/above-keyboard'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { Text } from '@/ui/text/text'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'
import { transferClipboardContent } from '../clipboard/transfer-content'
import { clipboardFailureKey, transferText } from '../clipboard/transfer-text'
import { useClipboardSync } from '../clipboard/use-clipboard-sync'
import { OperationsPanel } from '../operations/operations-panel'
import { RemoteDesktopToolbar } from '../toolbar/toolbar'
import { RemoteDesktopWindows } from '../toolbar/windows-list'
import { remoteDesktopViewerHtml } from '../viewer/viewer-html'
import type { ViewerCommand } from '../viewer/viewer-messages'
import { readViewerNews } from '../viewer/viewer-news'
import { ConnectionView } from './connection-view'
import { KeyboardPanel } from './keyboard-panel'
import { overviewChord, showDesktopChord, systemActions } from './system-actions'
import { useDesktopConnection } from './use-desktop-connection'

type Open = 'nothing' | 'inputMethod' | 'computerKeyboard' | 'operations' | 'windows'

interface SessionProps {
  deviceId: string
  deviceName: string
  onBack: () => void
}

/** A computer's screen in the hand: its picture, and around it what a hand needs to work on it. */
export function RemoteDesktopSession({ deviceId, deviceName, onBack }: SessionProps) {
  const page = useRef<EmbeddedPageHandle>(null)
  const { connection, request, state } = useDesktopConnection(deviceId, page)
  const { lease, capabilities, hasPicture, viewOnly } = state
  const clipboardNotice = useClipboardSync(deviceId, state, request)
  const [open, setOpen] = useState<Open>('nothing')
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const insets = useSafeAreaInsets()
  const { width, height } = useAdaptiveWindow()
  const landscape = width > height
  const html = useMemo(() => remoteDesktopViewerHtml(colors.surface, colors.textPrimary), [colors])

  const send = (command: ViewerCommand) => page.current?.post(JSON.stringify(command))
  const isInputAllowed = lease?.controlling === true && !viewOnly
  const isKeyboard = isInputAllowed && (open === 'inputMethod' || open === 'computerKeyboard')
  const show = (next: Open) => {
    if (open === 'inputMethod' || open === 'computerKeyboard') send({ type: 'events', events: [{ kind: 'release' }] })
    // A phone shows its keyboard only for the view that has the focus.
    if (next === 'inputMethod') page.current?.focus()
    send({ type: 'focusText', focused: next === 'inputMethod' })
    setOpen(next)
  }
  useBackCloses(isKeyboard, () => show('nothing'))

  const platform = capabilities?.platform ?? ''
  const openWindows = () => {
    if (capabilities?.windowActions) show('windows')
    else connection.sendKeys(overviewChord(platform))
  }
  const showDesktop = () => {
    if (!capabilities?.windowActions || !lease) connection.sendKeys(showDesktopChord(platform))
    else
      request({ op: 'windowAction', lease: lease.lease, action: 'desktop' }).catch(() =>
        showAlert({ title: t('remoteDesktop.showDesktop'), message: t('remoteDesktop.settingFailed') }),
      )
  }
  const transfer = (action: 'copy' | 'paste') => {
    if (!lease) return
    const phone = capabilities?.clipboardContent ? remotePresentation : null
    const transferred = phone
      ? transferClipboardContent(action, lease.lease, request, phone)
      : transferText(action, lease.lease, request)
    transferred.catch((error) =>
      showAlert({ title: t(`remoteDesktop.${action}`), message: t(clipboardFailureKey(error)) }),
    )
  }
  const close = () => setOpen('nothing')
  const layout = { landscape, onClose: close }
  return (
    <AboveKeyboard
      style={[styles.screen, { paddingTop: insets.top, paddingLeft: insets.left, paddingRight: insets.right }]}
      testID="remoteDesktop.layout"
    >
      <View style={[styles.fill, landscape && styles.row]}>
        <View style={styles.fill}>
          <EmbeddedPage
            ref={page}
            isolated
            source={{ html }}
            title={deviceName}
            onMessage={(text) => {
              const news = readViewerNews(text)
              if (news) connection.handleNews(news)
            }}
            onError={() => connection.viewerLost()}
            style={styles.fill}
            testID="remoteDesktop.viewer"
          />
          <ConnectionView
            state={state}
            deviceName={deviceName}
            request={request}
            onRetry={(takeover) => connection.retry(takeover)}
          />
          <View style={styles.back} testID="remoteDesktop.backPosition">
            <HomeHeaderGlassButton
              accessibilityLabel={t('remoteDesktop.back')}
              onPress={onBack}
              testID="remoteDesktop.back"
            >
              <ChevronLeft size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
            </HomeHeaderGlassButton>
          </View>
          {lease && viewOnly ? <Text style={styles.viewOnly}>{t('remoteDesktop.viewOnly')}</Text> : null}
        </View>
        {hasPicture && !isKeyboard ? (
          <RemoteDesktopToolbar
            landscape={landscape}
            canControl={isInputAllowed}
            keyboard={isKeyboard}
            operations={open === 'operations'}
            onWindows={openWindows}
            onDesktop={showDesktop}
            onKeyboard={() => show('inputMethod')}
            onOperations={() => show(open === 'operations' ? 'nothing' : 'operations')}
          />
        ) : null}
      </View>
      {isKeyboard && capabilities ? (
        <KeyboardPanel
          platform={platform}
          landscape={landscape}
          isInputMethod={open === 'inputMethod'}
          enabled={isInputAllowed}
          systemActions={systemActions({ capabilities, t, openWindows, send: (events) => connection.sendKeys(events) })}
          allowInput={() => connection.inputAllowed}
          send={send}
          onMode={() => show(open === 'inputMethod' ? 'computerKeyboard' : 'inputMethod')}
          onClipboard={transfer}
          onClose={() => show('nothing')}
        />
      ) : null}
      <View style={{ height: insets.bottom }} />
      {open === 'operations' ? (
        <OperationsPanel
          {...layout}
          connection={connection}
          state={state}
          deviceId={deviceId}
          deviceName={deviceName}
          clipboardNotice={clipboardNotice}
          onDisconnect={onBack}
        />
      ) : null}
      {open === 'windows' && isInputAllowed ? (
        <RemoteDesktopWindows
          {...layout}
          key={lease.lease}
          lease={lease.lease}
          request={request}
          caption={deviceName}
        />
      ) : null}
    </AboveKeyboard>
  )
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    fill: { flex: 1, minWidth: 0, minHeight: 0 },
    row: { flexDirection: 'row' },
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
