/*
 * Draws the two kinds of row in the plugin list: an installed plugin, which can be opened or
 * looked up, and an offer, which can be installed. Both share the icon, the text column and the
 * styles, and neither keeps state; presses go straight to the callbacks they are given. The
 * installed row is memoised, so it renders again only when a prop, the theme or the language
 * changes.
 */
import { Info } from 'lucide-react-native'
import { memo } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { PluginIcon } from './plugin-icon'

const ICON = 54

interface RowProps {
  row: RemoteCollectionRow
  online: boolean
  showsComputer: boolean
  selected: boolean
  /**
   * Both callbacks take the row as an argument, so a parent can pass the same function to every
   * row. A new closure for each row would defeat the memo.
   */
  onOpen: (row: RemoteCollectionRow) => void
  onDetails: (row: RemoteCollectionRow) => void
}

/** One plugin on one computer: a tap opens its page, the mark at the end tells about it. */
export const PluginRow = memo(function PluginRow(props: RowProps) {
  const { row, online, showsComputer, selected, onOpen, onDetails } = props
  const { display } = row.item
  const { t, language } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const title = resolveRemoteText(display.title, language)
  // The subtitle steps in only when the preview is null or undefined. If the resolved text is
  // empty, the line is left out.
  const about = resolveRemoteText(display.preview ?? display.subtitle, language)
  // Online this is just the name, such as "Desk"; offline the not-connected text follows after a
  // dot. The filter drops the false that stands for being online, so no stray dot remains.
  const computer = [row.host.deviceName, !online && t('plugins.notConnected')].filter(Boolean).join(' · ')
  // The two touch areas are siblings, so pressing the mark doesn't open the plugin as well. The
  // computer line appears with several computers, and with a single one only when it is offline,
  // where it explains the state.
  return (
    <View style={[styles.row, selected && styles.selected]} testID="plugins.row">
      <Touchable onPress={() => onOpen(row)} style={styles.body} testID={`plugins.row.${row.item.ref.id}`}>
        <PluginIcon source={display.avatar?.value} size={ICON} />
        <View style={styles.words}>
          <View style={styles.titleLine}>
            <Text numberOfLines={1} style={styles.title}>
              {title}
            </Text>
            {display.badges?.length ? (
              <View accessible accessibilityLabel={t('plugins.unread')} style={styles.dot} testID="plugins.unread" />
            ) : null}
          </View>
          {about ? (
            <Text numberOfLines={2} style={styles.about}>
              {about}
            </Text>
          ) : null}
          {showsComputer || !online ? (
            <Text numberOfLines={1} style={styles.about}>
              {computer}
            </Text>
          ) : null}
        </View>
      </Touchable>
      <Touchable
        accessibilityLabel={t('plugins.detailsFor', { name: title })}
        onPress={() => onDetails(row)}
        style={styles.info}
        testID={`plugins.details.${row.item.ref.id}`}
      >
        <Info size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      </Touchable>
    </View>
  )
})

interface OfferProps {
  name: string
  about: string | null
  busy: boolean
  /**
   * Reaches only the install button; the row itself takes no presses.
   */
  disabled: boolean
  onInstall: () => void
  /**
   * Names the row, and with ".install" added, its button.
   */
  testID: string
}

/** A plugin that a computer could have. */
export function OfferRow({ name, about, busy, disabled, onInstall, testID }: OfferProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  // An offer passes no picture, so PluginIcon draws its puzzle piece. The button's spoken label
  // adds the plugin's name, because the visible word is the same on every offer.
  return (
    <View style={[styles.row, styles.offer]} testID={testID}>
      <PluginIcon source={null} size={ICON} />
      <View style={styles.words}>
        <Text numberOfLines={1} style={styles.title}>
          {name}
        </Text>
        {about ? (
          <Text numberOfLines={2} style={styles.about}>
            {about}
          </Text>
        ) : null}
      </View>
      <MainWindowActionButton
        density="compact"
        action={{
          ...{
            label: t('plugins.management.install'),
            busy,
            disabled,
            onPress: onInstall,
            testID: `${testID}.install`,
          },
          accessibilityLabel: `${t('plugins.management.install')}: ${name}`,
        }}
      />
    </View>
  )
}

/**
 * An installed row leaves its padding to body, so the padded area is part of the touch target; an
 * offer has no such inner area and sets the same padding and minimum height itself. In both, words
 * takes the width that is left, which keeps the mark or button at the end. The title may shrink so
 * that a long one is cut off before it pushes the unread dot out, and info keeps a 44-point target
 * around a smaller icon.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', marginHorizontal: spacing.sm, borderRadius: radius.control },
    selected: { backgroundColor: colors.surfaceListExpanded },
    body: {
      flex: 1,
      minWidth: 0,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      padding: spacing.sm,
      minHeight: 72,
    },
    offer: { gap: spacing.md, padding: spacing.sm, minHeight: 72 },
    words: { flex: 1, minWidth: 0 },
    titleLine: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    title: { ...textStyles.subtitle, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    dot: { width: 6, height: 6, borderRadius: 3, backgroundColor: colors.statusDone },
    about: { ...textStyles.footnote, color: colors.textSecondary },
    info: { width: 44, minHeight: 44, alignItems: 'center', justifyContent: 'center' },
  }) as const
