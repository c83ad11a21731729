/*
 * Fills the place of a viewer while it has no content: a spinner with a label and a transfer bar
 * on the way, or a type tile with a reason when the file is not shown. Neither component keeps
 * state of its own; progress, reason and retry come from the caller. Both are centred by the same
 * style.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { FileTypeTile } from '../browser/file-thumb'
import { formatTransferProgress, type TransferSample, transferPercent } from '../kinds/transfer-progress'

interface LoadingProps {
  label: string
  /**
   * The bar appears only once something has been loaded; with null or zero loaded the spinner and
   * the label stand alone.
   */
  progress?: TransferSample | null
  /**
   * Replaces the id of the outer view only; the bar keeps its own.
   */
  testID?: string
}

/** A file is on its way to its viewer. */
export function ViewerLoading({ label, progress, testID = 'filePreview.loading' }: LoadingProps) {
  const styles = useThemedStyles(createStyles)
  // One number feeds both the width of the bar and the value told to screen readers, so the two
  // agree. The 0 without progress is never seen, since no bar is drawn then.
  const percent = progress ? transferPercent(progress) : 0
  return (
    <View style={styles.centre} testID={testID}>
      <Spinner size={iconSize.xl} />
      <Text style={styles.note}>{label}</Text>
      {progress && progress.loaded > 0 ? (
        <>
          <View
            accessibilityRole="progressbar"
            accessibilityValue={{ min: 0, max: 100, now: percent }}
            style={styles.track}
            testID="filePreview.progress"
          >
            <View style={[styles.done, { width: `${percent}%` }]} />
          </View>
          <Text style={styles.note}>{formatTransferProgress(progress)}</Text>
        </>
      ) : null}
    </View>
  )
}

interface UnavailableProps {
  name: string
  /**
   * Drawn as it comes, so it must already be in the user's language; only the label of the retry
   * button is translated here.
   */
  reason: string
  /** For what may work another time. */
  onRetry?: () => void
  /**
   * Stands below the retry button, or directly below the reason when there is none.
   */
  children?: ReactNode
}

/** What a file is, and why it is not shown. */
export function ViewerUnavailable({ name, reason, onRetry, children }: UnavailableProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View style={styles.centre} testID="filePreview.unsupported">
      <FileTypeTile name={name} />
      <Text style={styles.reason}>{reason}</Text>
      {onRetry ? (
        <MainWindowActionButton
          action={{ label: t('message.attachmentPreview.retry'), onPress: onRetry, testID: 'filePreview.retry' }}
        />
      ) : null}
      {children}
    </View>
  )
}

/**
 * The track takes 60% of the width up to 240: in a space of 300 it is 180 wide, and from 400 on it
 * stays at 240. Its hidden overflow gives the filled part the round ends.
 */
const createStyles = (colors: Palette) =>
  ({
    centre: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.md, padding: spacing.xl },
    note: { ...textStyles.footnote, color: colors.textSecondary, textAlign: 'center' },
    reason: {
      ...textStyles.bodySmall,
      fontWeight: fontWeight.medium,
      textAlign: 'center',
      color: colors.textPrimary,
    },
    track: {
      width: '60%',
      maxWidth: 240,
      height: 4,
      overflow: 'hidden',
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    done: { height: '100%', backgroundColor: colors.cta },
  }) as const
