/*
 * Picks the view for a plugin's intent by its kind and passes the props on unchanged. A kind that
 * matches no branch ends in a small card that says the operation is not supported and leads back
 * to the plugin.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ModalCard } from '@/ui/sheets/modal-card'
import { Text } from '@/ui/text/text'
import type { CardIntentProps } from '../../cards/card-intents'
import { usePluginFormStyles } from '../../plugin-form-styles'
import { PluginPreview } from './local-preview'
import { PluginMediaViewer } from './media-viewer'
import { PluginScheduleDraft } from './schedule-draft'

/** Shows what a plugin wants the phone itself to show: a page of its computer, a picture or film, a new automation. */
export function PluginNativeIntent(props: CardIntentProps) {
  const { intent, onClose } = props
  // A preview also needs a url that reads as text. Without one it matches neither of the next two
  // kinds and ends at the unsupported card, so the preview component is never mounted without an
  // address.
  if (intent.kind === 'preview' && readText(intent.url) !== null) return <PluginPreview {...props} />
  if (intent.kind === 'media') return <PluginMediaViewer {...props} />
  if (intent.kind === 'schedule') return <PluginScheduleDraft {...props} />
  return <Unsupported name={intent.wispName} onClose={onClose} />
}

/**
 * The card's own close request and its button both call onClose, so each way out ends the intent
 * alike.
 */
function Unsupported({ name, onClose }: { name: string; onClose: () => void }) {
  const { t } = useTranslation()
  const styles = usePluginFormStyles()
  return (
    <ModalCard
      visible
      onRequestClose={onClose}
      style={styles.card}
      testID="plugins.unsupported"
      backdropTestID="plugins.unsupported.backdrop"
    >
      <Text accessibilityRole="header" style={styles.title}>
        {name}
      </Text>
      <Text style={styles.text}>{t('plugins.unsupportedOperation')}</Text>
      <View style={{ marginTop: spacing.sm }}>
        <MainWindowActionButton action={{ label: t('plugins.returnToPlugin'), tone: 'primary', onPress: onClose }} />
      </View>
    </ModalCard>
  )
}
