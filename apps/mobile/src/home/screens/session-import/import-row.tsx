/*
 * Draws the two kinds of row used when importing conversations: one to tick before the import and
 * one that follows an item during it. Both share the source mark, the text block and the styles.
 * The progress row gets its look and text from importItemStatus and can be opened only when the
 * item is done and has a session id.
 */
import { Check, CircleCheck, CircleX, Clock, MessagesSquare, TriangleAlert } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { isProviderLogoKind } from '@/models/marks/provider-logos'
import { MobileProviderMark } from '@/models/marks/provider-mark'
import { MobileVendorIcon } from '@/models/marks/vendor-icon'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { importItemStatus } from './import-item-status'
import type { ImportCandidate, ImportItem } from './session-import'

/** The agent that a conversation comes from. */
export function ImportSourceMarkNative({ source }: { source: string }) {
  const { colors } = useTheme()
  // Written as direct comparisons so that TypeScript narrows source to the vendor names inside
  // mark.
  const isVendor = source === 'claude' || source === 'codex' || source === 'pi'
  // Tries the vendor icon first, then a provider logo, and ends with a neutral bubble, so an
  // unknown source still gets a mark.
  const mark = () => {
    if (isVendor) return <MobileVendorIcon vendor={source} size={iconSize.md} />
    if (isProviderLogoKind(source)) return <MobileProviderMark logoKind={source} color={colors.textTertiary} />
    return <MessagesSquare size={iconSize.md} strokeWidth={iconStroke.thin} color={colors.textTertiary} />
  }
  // The fixed width keeps the titles aligned whatever mark is drawn. It is hidden from screen
  // readers, as the rows carry labels of their own.
  return (
    <View aria-hidden style={{ width: 18, alignItems: 'center' }}>
      {mark()}
    </View>
  )
}

/**
 * The row doesn't keep its own tick: the parent changes selected in answer to onToggle.
 */
interface CandidateProps {
  entry: ImportCandidate
  selected: boolean
  disabled: boolean
  onToggle(): void
}

export function ImportCandidateRow({ entry, selected, disabled, onToggle }: CandidateProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { title, unsupported, archived } = entry
  // One note at most, and unsupported wins. An entry that is both archived and unsupported shows
  // only the second, which is also what stops it from being chosen.
  const note = unsupported
    ? t('devices.sessionImport.unsupported')
    : archived
      ? t('devices.sessionImport.archived')
      : null
  // Either the list as a whole or this entry can block the press; being archived doesn't. The
  // checkbox role and checked state tell a screen reader what the tick shows.
  return (
    <Touchable
      accessibilityRole="checkbox"
      accessibilityLabel={title}
      accessibilityState={{ checked: selected }}
      disabled={disabled || unsupported}
      onPress={onToggle}
      testID={`sessionImport.row.${entry.key}`}
      style={styles.row}
    >
      <View style={[styles.tick, selected && { backgroundColor: colors.cta, borderColor: colors.cta }]}>
        {selected ? <Check size={iconSize.sm} strokeWidth={iconStroke.bold} color={colors.ctaText} /> : null}
      </View>
      <ImportSourceMarkNative source={entry.source} />
      <Texts title={title} detail={note} />
    </Touchable>
  )
}

/**
 * The colours are names of palette entries, not values, and are looked up in the current theme
 * when drawn. The const assertion keeps them as literals, so colors[color] is type-checked.
 */
const LOOKS = {
  waiting: { Icon: Clock, color: 'textTertiary' },
  warning: { Icon: TriangleAlert, color: 'warningFg' },
  failed: { Icon: CircleX, color: 'errorText' },
  done: { Icon: CircleCheck, color: 'statusDone' },
} as const

/** One conversation on its way; once there, it opens as a task. */
export function ImportItemRow({ item, onOpen }: { item: ImportItem; onOpen(sessionId: string): void }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { look, text } = importItemStatus(item, t)
  const { Icon, color } = LOOKS[look]
  // Taken into a constant so that the check below still holds inside the press handler, where
  // TypeScript wouldn't keep the narrowing of item.sessionId.
  const { sessionId } = item
  // Without both the done look and a session id there is no press handler. The label joins title
  // and status, so the progress is spoken although the icon alone carries the colour.
  // disabledStyle is null so that a row still under way needn't look faded.
  return (
    <Touchable
      accessibilityLabel={`${item.title}, ${text}`}
      disabledStyle={null}
      onPress={look === 'done' && sessionId ? () => onOpen(sessionId) : undefined}
      testID={`sessionImport.item.${item.key}`}
      style={styles.row}
    >
      <ImportSourceMarkNative source={item.source} />
      <Texts title={item.title} detail={text} />
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors[color]} />
    </Touchable>
  )
}

/**
 * Takes the width left over by the marks. A null or empty detail leaves out the second text, so
 * the title stands alone in the middle of the row.
 */
function Texts({ title, detail }: { title: string; detail: string | null }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.texts}>
      <Text numberOfLines={1} style={styles.title}>
        {title}
      </Text>
      {detail ? (
        <Text numberOfLines={2} style={styles.detail}>
          {detail}
        </Text>
      ) : null}
    </View>
  )
}

/**
 * Shared by both rows and by Texts. minHeight lets a row grow when its detail needs two lines, and
 * the border is two hairlines wide, so it follows the screen's pixel density.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 52, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.sm },
    tick: {
      width: 22,
      height: 22,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth * 2,
      borderColor: colors.textTertiary,
    },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
