/*
 * Shows a code with buttons to copy it and to open the page where it is typed. Both report through
 * one `notice`, which picks the line of text at the bottom.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { clipboard } from '@/platform/device/clipboard'
import { openUrl } from '@/platform/device/links'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'
import type { InputHandoffSnapshot } from './snapshot'

/** A code that has to be typed on a page elsewhere. */
export function InputHandoffDeviceCode({ snapshot: { deviceCode } }: { snapshot: InputHandoffSnapshot }) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  // The values double as the last part of a translation key: `copied` reads
  // `interaction.inputHandoff.deviceCode.copied`. Null falls back to `then`, the ordinary hint.
  const [notice, setNotice] = useState<'copied' | 'copyFailed' | 'openFailed' | null>(null)
  // The card embeds this for every sheet mode except `qr`, so having no code is an ordinary case.
  // The check has to come after the hooks, which must run in the same order on each drawing.
  if (!deviceCode) return null
  const { code, url, origin } = deviceCode
  const text = (name: string) => t(`interaction.inputHandoff.deviceCode.${name}`)
  const copy = () =>
    clipboard.setText(code).then(
      () => setNotice('copied'),
      () => setNotice('copyFailed'),
    )
  // Opening the page clears an earlier notice, so the hint returns in place of `copied`.
  const open = () =>
    openUrl(url).then(
      () => setNotice(null),
      () => setNotice('openFailed'),
    )
  const id = 'interaction.inputHandoff.deviceCode'
  return (
    <View style={{ gap: styles.card.gap }} testID={id}>
      <Text style={styles.text}>{text('prompt')}</Text>
      <View style={styles.code}>
        <Text selectable style={styles.codeText}>
          {code}
        </Text>
        <Text style={styles.mono}>{origin}</Text>
      </View>
      <View style={styles.actions}>
        <MainWindowActionButton
          density="compact"
          action={{ label: text('copy'), onPress: () => void copy(), testID: `${id}.copy` }}
        />
        <MainWindowActionButton
          density="compact"
          action={{ label: text('open'), onPress: () => void open(), testID: `${id}.open` }}
        />
      </View>
      <Text style={styles.hint}>{text(notice ?? 'then')}</Text>
    </View>
  )
}
