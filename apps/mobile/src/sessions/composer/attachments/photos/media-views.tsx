/*
 * Shows the phone's photos as tappable thumbnails, in a strip of recent ones or a grid of
 * screenshots. Both take list and status from the same hook and swap the pictures for a permission
 * hint when access is denied. Selection and progress belong to the parent: it passes sets of ids,
 * and a tap only reports the asset back. The remaining props are spread from each view to its
 * thumbnails, so these share one set of rules.
 */
import { Check } from 'lucide-react-native'
import { ScrollView, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'
import { Text } from '@/ui/text/text'
import type { ContextSheetMediaAsset } from './context-sheet-media'
import { useContextSheetMediaAssets } from './use-context-sheet-media-assets'

interface MediaViewProps {
  /** Nothing is asked of the phone's library before. */
  enabled: boolean
  /**
   * Called with an asset that is neither selected nor busy, since the other thumbnails cannot be
   * pressed; deselecting has to happen elsewhere.
   */
  onToggleAsset: (asset: ContextSheetMediaAsset) => void
  /**
   * Ids as the library gives them. A selected thumbnail gets a check mark and takes no more taps.
   */
  selectedAssetIds: ReadonlySet<string>
  /**
   * Ids of photos that are still being worked on: their thumbnails are covered by a spinner and
   * blocked.
   */
  busyAssetIds: ReadonlySet<string>
  /**
   * Blocks all thumbnails at once, whatever the two sets hold.
   */
  disabled?: boolean
  /**
   * Goes on the scroll view or grid, and with `.permission` appended on the hint that takes its
   * place.
   */
  testID?: string
}

/**
 * Strip thumbnails have a fixed side; those of the grid are computed from the width.
 */
const STRIP_SIDE = 80
const COLUMNS = 3

/** The newest photos, to be added with one tap. */
export function RecentPhotosStrip({ enabled, ...view }: MediaViewProps) {
  const { assets, status, requestPermission } = useContextSheetMediaAssets({ enabled, kind: 'recent' })
  if (status === 'denied') return <PhotoPermissionHint onRequest={requestPermission} testID={view.testID} />
  // While loading, after a failure and with no photos the strip takes up no room, unlike the grid,
  // which puts a text there when it has nothing to show.
  if (status !== 'ready' || assets.length === 0) return null
  return (
    <ScrollView
      horizontal
      showsHorizontalScrollIndicator={false}
      contentContainerStyle={{ gap: spacing.sm }}
      testID={view.testID}
    >
      {assets.map((asset) => (
        <MediaThumb key={asset.id} asset={asset} side={STRIP_SIDE} {...view} />
      ))}
    </ScrollView>
  )
}

/**
 * Needs the width in points from its parent, because the thumbnails get a fixed side instead of
 * stretching.
 */
export function ScreenshotsGrid({ enabled, contentWidth, ...view }: MediaViewProps & { contentWidth: number }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { assets, status, requestPermission } = useContextSheetMediaAssets({ enabled, kind: 'screenshots' })
  if (status === 'denied') return <PhotoPermissionHint onRequest={requestPermission} testID={view.testID} />
  // An empty list counts as "no screenshots" only once it is `ready`. While idle or loading, the
  // grid is drawn empty, so the text does not flash up first.
  if (status === 'unavailable' || (status === 'ready' && assets.length === 0))
    return <Text style={styles.hint}>{t('interaction.contextSheet.noScreenshots')}</Text>
  // Three columns have two gaps between them. With a width of 300 and a gap of 8 this gives (300 -
  // 16) / 3, rounded down to 94; rounding up could push the third thumbnail onto the next row.
  const side = Math.floor((contentWidth - (COLUMNS - 1) * spacing.sm) / COLUMNS)
  return (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, width: contentWidth }} testID={view.testID}>
      {assets.map((asset) => (
        <MediaThumb key={asset.id} asset={asset} side={side} {...view} />
      ))}
    </View>
  )
}

/**
 * `enabled` is left out because it steers the reading of the library, which is over by the time a
 * thumbnail is drawn.
 */
type MediaThumbProps = Omit<MediaViewProps, 'enabled'> & { asset: ContextSheetMediaAsset; side: number }

function MediaThumb({ asset, side, selectedAssetIds, busyAssetIds, disabled = false, onToggleAsset }: MediaThumbProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const selected = selectedAssetIds.has(asset.id)
  const busy = busyAssetIds.has(asset.id)
  // `disabledStyle` is null for a thumbnail that is merely selected or busy, as badge and spinner
  // already mark it; undefined leaves the choice to `Touchable` when the whole view is disabled.
  // Selected and busy can hold together, and then both marks are drawn.
  return (
    <Touchable
      accessibilityLabel={t('interaction.contextSheet.mediaSelect', { name: asset.filename })}
      accessibilityState={{ selected, disabled: disabled || busy }}
      disabled={disabled || selected || busy}
      disabledStyle={disabled ? undefined : null}
      onPress={() => onToggleAsset(asset)}
      testID={`contextSheet.mediaThumb.${asset.id}`}
    >
      <DeviceImage
        uri={asset.uri}
        recyclingKey={asset.id}
        style={{ width: side, height: side, borderRadius: radius.control }}
      />
      {selected ? (
        <View style={styles.badge}>
          <Check size={iconSize.xs} strokeWidth={iconStroke.bold} color={colors.ctaText} />
        </View>
      ) : null}
      {busy ? (
        <View style={styles.cover}>
          <Spinner size={iconSize.lg} color="#FFFFFF" />
        </View>
      ) : null}
    </Touchable>
  )
}

/**
 * Stands in for the pictures when access is denied. The press goes to the hook, which opens the
 * settings or loads again.
 */
function PhotoPermissionHint({ onRequest, testID }: { onRequest: () => void; testID?: string }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Without a `testID` the expression stays undefined, so no id such as `undefined.permission`
  // arises.
  return (
    <View style={styles.permission} testID={testID && `${testID}.permission`}>
      <Text style={[styles.hint, { flex: 1 }]}>{t('interaction.contextSheet.photoPermissionHint')}</Text>
      <Touchable
        accessibilityLabel={t('interaction.contextSheet.enablePhotoPermission')}
        onPress={onRequest}
        style={styles.enable}
      >
        <Text style={styles.enableText}>{t('interaction.contextSheet.enable')}</Text>
      </Touchable>
    </View>
  )
}

/**
 * `as const` keeps values such as `'row'` and `'absolute'` as literal types, which the style props
 * demand. The cover has the same corner radius as the picture beneath it, so its corners do not
 * stick out.
 */
const createStyles = (colors: Palette) =>
  ({
    hint: { ...textStyles.footnote, color: colors.textSecondary },
    permission: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    enable: {
      minHeight: 44,
      justifyContent: 'center',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    enableText: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    badge: {
      position: 'absolute',
      top: 4,
      right: 4,
      width: 20,
      height: 20,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.cta,
    },
    cover: {
      position: 'absolute',
      inset: 0,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.control,
      backgroundColor: colors.overlay,
    },
  }) as const
