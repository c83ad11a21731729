/*
 * Shows the action buttons of one prepared plugin card, tied to the session and call that the card
 * comes from and to the computer of the preview world.
 */
import { PREVIEW_CARD } from 'computer/showcase/plugins/preview-plugin'
import { SafeAreaView } from 'react-native-safe-area-context'
import { parsePluginCardData } from '@/plugins/cards/card-data'
import { PluginCardActions } from '@/plugins/cards/plugin-card-actions'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { DESKTOP } from '../inside/world-inside'

/**
 * Parsed once when the module loads, so the card stays the same object across renders. If the data
 * gives no card, the screen stays empty instead of failing.
 */
const card = parsePluginCardData(PREVIEW_CARD.data)

/** A card whose buttons have its plugin show a page of its computer on the phone. */
export default function PluginPreviewRegression() {
  const { colors } = useTheme()
  return (
    <SafeAreaView style={{ flex: 1, padding: spacing.lg, backgroundColor: colors.surface }}>
      {card ? (
        <PluginCardActions
          {...{ card, deviceId: DESKTOP, sessionId: PREVIEW_CARD.sessionId, callId: PREVIEW_CARD.callId }}
          reread={() => {}}
        />
      ) : null}
    </SafeAreaView>
  )
}
