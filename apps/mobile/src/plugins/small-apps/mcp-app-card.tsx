/*
 * Shows a small app as a card that either runs in a frame or rests as text with a button to open
 * it. Whether it runs is held in the shared `runningApps` store under the card's id, so other code
 * can stop it too; the card itself keeps just the last failure. An error from the frame closes the
 * app first and then leaves its message on the resting card.
 */
import { useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useStore } from '@/lib/use-store'
import { showAlert } from '@/platform/device/alerts'
import { openUrl } from '@/platform/device/links'
import { useTheme } from '@/theme/theme-provider'
import { radius, spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'
import { mcpAppFailureKey } from './mcp-app-controller'
import { McpAppFrame } from './mcp-app-frame'
import { runningApps } from './running-apps'

interface McpAppCardProps {
  title: string
  /** The words that stand for the app while it rests. */
  text: string
  deviceId: string
  sessionId: string
  clientId: string
}

/** A small app in the conversation. It runs while it is near the screen and the user wants it. */
export function McpAppCard({ title, text, deviceId, sessionId, clientId }: McpAppCardProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  // JSON keeps the parts apart: `a`, `b:c` and `a:b`, `c` would be the same id if they were joined
  // with colons.
  const id = JSON.stringify([deviceId, sessionId, clientId])
  const isRunning = useStore(runningApps.store, (running) => running.includes(id))
  const [failure, setFailure] = useState<string | null>(null)
  const isGuest = isSharedTaskPeer(deviceId)
  useEffect(() => {
    // Clears an old failure when the app starts. Stopping leaves it alone, so the message set by
    // `fail` survives the switch to rest.
    if (isRunning) setFailure(null)
  }, [isRunning])

  /** The user sees where the app wants to lead them. */
  const openLink = (address: string) =>
    new Promise<void>((resolve, reject) => {
      const url = URL.canParse(address) ? new URL(address) : null
      const isWeb = url?.protocol === 'https:' || url?.protocol === 'http:'
      // Relative addresses don't parse, and schemes such as `javascript:` are refused. So are
      // addresses with a user name or password, since text before the host can pass for the host
      // itself.
      if (!url || !isWeb || url.username || url.password) return reject(new Error('MCP_APP_INVALID_LINK'))
      // Shows the parsed `href`, the same string that is opened, and not the app's own spelling.
      // Cancelling rejects, so the caller can tell a refusal from an opened page.
      showAlert({
        ...{ title: t('plugins.externalTitle'), message: url.href },
        buttons: [
          { label: t('plugins.cancel'), style: 'cancel', onPress: () => reject(new Error('MCP_APP_INVALID_LINK')) },
          { label: t('plugins.open'), onPress: () => openUrl(url.href).then(resolve, reject) },
        ],
      })
    })
  const fail = (error: unknown) => {
    // The store has to be told as well, or the card would keep showing the failed frame in place
    // of the error and the retry button.
    runningApps.close(id)
    setFailure(mcpAppFailureKey(error))
  }
  return (
    <View
      style={{
        ...{ alignSelf: 'stretch', gap: spacing.sm, padding: spacing.md, borderRadius: radius.container },
        ...{ borderWidth: StyleSheet.hairlineWidth, borderColor: colors.border },
      }}
      testID="message.systemCard.mcp-app"
    >
      <Text style={styles.title}>{title}</Text>
      {isRunning ? (
        <McpAppFrame {...{ id, deviceId, sessionId, clientId, title, openLink }} onError={fail} />
      ) : (
        <>
          {text ? (
            <Text selectable style={styles.text}>
              {text}
            </Text>
          ) : null}
          {failure ? <Text style={styles.error}>{t(failure, { appName: 'Zephyn' })}</Text> : null}
          {isGuest ? (
            <Text style={styles.hint}>{t('mcpApps.sharedTaskReadOnly')}</Text>
          ) : (
            <MainWindowActionButton
              action={{
                ...{ label: t(failure ? 'mcpApps.retry' : 'plugins.open'), onPress: () => runningApps.open(id) },
                testID: 'mcpApp.open',
              }}
            />
          )}
        </>
      )}
    </View>
  )
}
