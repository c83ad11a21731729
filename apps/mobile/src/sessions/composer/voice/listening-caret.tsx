/*
 * Overlays a wave caret and a one-line placeholder on the composer's text field for as long as the
 * draft has no content. It subscribes to the draft's source itself, so the parent only has to pass
 * that source and the text to show.
 */
import { View } from 'react-native'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { composerDocumentHasContent } from '../document/composer-document'
import type { SessionDraft } from '../drafts/session-draft'
import {
  COMPOSER_SINGLE_LINE_HEIGHT,
  COMPOSER_TEXT_FONT_SIZE,
  COMPOSER_TEXT_HORIZONTAL_PADDING,
  COMPOSER_TEXT_LINE_HEIGHT,
} from '../editor/composer-text-metrics'
import { VoiceMicWaveCaret } from './voice-mic-wave-caret'

/** Lies over the first line of an empty field while it is spoken into: the words will come here. */
export function ListeningCaret({ source, placeholder }: Pick<SessionDraft, 'source'> & { placeholder: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Typed and dictated content count alike: the first of either removes the overlay, and emptying
  // the draft brings it back.
  const isWritten = useStore({ get: source.getSnapshot, subscribe: source.subscribe }, ({ document }) =>
    composerDocumentHasContent(document),
  )
  if (isWritten) return null
  // Touches pass through to the field beneath, and screen readers skip the overlay.
  return (
    <View aria-hidden pointerEvents="none" style={styles.line}>
      <VoiceMicWaveCaret color={colors.statusAccent} testID="composer.voiceCaret" />
      <Text numberOfLines={1} style={styles.placeholder}>
        {placeholder}
      </Text>
    </View>
  )
}

/**
 * Height, padding and font come from the editor's own text metrics; other values here would set
 * the placeholder off from the line where the words appear.
 */
const createStyles = (colors: Palette) =>
  ({
    line: {
      position: 'absolute',
      left: 0,
      right: 0,
      top: 0,
      height: COMPOSER_SINGLE_LINE_HEIGHT,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      paddingHorizontal: COMPOSER_TEXT_HORIZONTAL_PADDING,
      backgroundColor: colors.surfaceElevated,
    },
    placeholder: {
      flex: 1,
      fontSize: COMPOSER_TEXT_FONT_SIZE,
      lineHeight: COMPOSER_TEXT_LINE_HEIGHT,
      color: colors.textPlaceholder,
    },
  }) as const
