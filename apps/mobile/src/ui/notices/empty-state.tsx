/*
 * Stands in for the rows of a list that has none to show. One component states a title, with
 * optional copy and children; the other tells that the list is still syncing, and holds that back
 * for a short while after it mounts. They share the copy style, and the caller decides which of
 * them to render.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '../text/text'
import { Spinner } from './spinner'

interface EmptyStateProps {
  title: string
  copy?: string
  /**
   * Follows the copy in the same block. With `centered` these are centred too and no longer
   * stretch to the full width.
   */
  children?: ReactNode
  centered?: boolean
  dashed?: boolean
  style?: StyleProp<ViewStyle>
  testID?: string
}

/** What a list says when it has nothing to show, and what to do about it. */
export function MainWindowEmptyState(props: EmptyStateProps) {
  const { centered = false, dashed = false } = props
  const styles = useThemedStyles(createStyles)
  return (
    <View
      style={[styles.block, centered && styles.centered, dashed && styles.dashed, props.style]}
      testID={props.testID}
    >
      <Text style={[styles.title, centered && styles.centeredText]}>{props.title}</Text>
      {props.copy ? <Text style={[styles.copy, centered && styles.centeredText]}>{props.copy}</Text> : null}
      {props.children}
    </View>
  )
}

/** A list that answers within this time never says that it is loading. */
const SYNCING_DELAY_MS = 400

interface SyncingProps {
  /**
   * Takes the place of the translated text. An empty string counts as given and leaves the spinner
   * without words.
   */
  label?: string
  style?: StyleProp<ViewStyle>
  testID?: string
}

/**
 * The wait begins on mounting and runs once. If this stays mounted from one load to the next, the
 * second shows at once, without a delay.
 */
export function RemoteListSyncingPlaceholder({ label, style, testID }: SyncingProps) {
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const [shown, setShown] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setShown(true), SYNCING_DELAY_MS)
    // A list that answers after 250 ms unmounts this, and the timer must not fire for a component
    // that is gone.
    return () => clearTimeout(timer)
  }, [])
  // Until then it takes no room either, so what lies below moves down when it appears.
  if (!shown) return null
  return (
    <View style={[styles.syncing, style]} testID={testID}>
      <Text style={styles.copy}>{label ?? t('shared.syncing')}</Text>
      <Spinner size={iconSize.glyph} />
    </View>
  )
}

/**
 * Centring takes two entries: `alignItems` places each text box in the block, and `textAlign`
 * centres the lines inside a box once the copy wraps.
 */
const createStyles = (colors: Palette) =>
  ({
    block: { gap: spacing.sm, padding: spacing.lg },
    centered: { alignItems: 'center' },
    dashed: {
      borderWidth: StyleSheet.hairlineWidth,
      borderStyle: 'dashed',
      borderColor: colors.border,
      borderRadius: radius.container,
    },
    title: { ...textStyles.subtitle, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    copy: { ...textStyles.bodySmall, color: colors.textSecondary },
    centeredText: { textAlign: 'center' },
    syncing: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.sm,
      padding: spacing.lg,
    },
  }) as const
