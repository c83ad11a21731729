/*
 * Draws the frame of a panel: a full-size area that closes it on a tap, and above that a surface
 * with a header and a scrolling body. landscape decides whether the surface stands at the right or
 * covers the lower part. The panel keeps no state of its own; which page is shown, and whether
 * there is a way back, is up to its parent, which hears of taps through onClose and onBack.
 */
import { ChevronLeft, X } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { Pressable, ScrollView, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { Text } from '@/ui/text/text'

interface PanelProps {
  landscape: boolean
  title: string
  caption: string
  /** Another page begins at its top. */
  page: string
  /**
   * Shuts the whole panel, from the cross as well as from a tap outside the surface.
   */
  onClose: () => void
  /**
   * Goes up one page. Left out on a first page, which hides the arrow.
   */
  onBack?: () => void
  /**
   * Scrolls along after the children; it is not pinned to the lower edge.
   */
  footer?: ReactNode
  children: ReactNode
}

/** Beside the picture or over its lower half, so that what changes can be seen. */
export function RemoteDesktopPanel({ landscape, title, caption, page, onClose, onBack, footer, children }: PanelProps) {
  // page is the key of the ScrollView below, so a new value mounts it and its children afresh: the
  // scroll position returns to the top, and state held inside the children is lost. Keep the value
  // the same while one page merely updates.
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The phone's own way back does what the arrow does: one page up where there is one, otherwise
  // it closes the panel.
  useBackCloses(true, onBack ?? onClose)
  const icon = { size: iconSize.action, strokeWidth: iconStroke.regular, color: colors.textPrimary }
  return (
    <View style={StyleSheet.absoluteFill} testID="remoteDesktop.operationsPanel">
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={t('remoteDesktop.close')}
        onPress={onClose}
        style={StyleSheet.absoluteFill}
      />
      <View style={[styles.surface, landscape ? styles.beside : styles.below]} testID="remoteDesktop.panelSurface">
        <View style={styles.header}>
          <View style={styles.slot}>
            {onBack ? (
              <HomeHeaderGlassButton accessibilityLabel={t('remoteDesktop.back')} onPress={onBack}>
                <ChevronLeft {...icon} />
              </HomeHeaderGlassButton>
            ) : null}
          </View>
          <View style={styles.titles}>
            <Text accessibilityRole="header" numberOfLines={1} style={styles.title}>
              {title}
            </Text>
            <Text numberOfLines={1} style={styles.caption}>
              {caption}
            </Text>
          </View>
          <View style={styles.slot}>
            <HomeHeaderGlassButton
              accessibilityLabel={t('remoteDesktop.close')}
              onPress={onClose}
              testID="remoteDesktop.closePanel"
            >
              <X {...icon} />
            </HomeHeaderGlassButton>
          </View>
        </View>
        <ScrollView
          key={page}
          keyboardShouldPersistTaps="handled"
          showsVerticalScrollIndicator={false}
          contentContainerStyle={styles.content}
          testID="remoteDesktop.panelScroll"
        >
          {children}
          {footer}
        </ScrollView>
      </View>
    </View>
  )
}

/**
 * The surface is held at the right and bottom; beside adds the top edge and below adds the left
 * one, which stretches it. In landscape, 48% of 800 is 384 and is cut to 360, while 48% of 500 is
 * 240 and is raised to 280. Upright, half of a height of 600 is 300 and is raised to 320. The
 * slots keep their 44 even when empty, so the title stays centred without an arrow.
 */
const createStyles = (colors: Palette) =>
  ({
    surface: {
      position: 'absolute',
      right: 0,
      bottom: 0,
      backgroundColor: colors.sheetSurface,
      borderTopLeftRadius: radius.container,
      borderColor: colors.border,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderLeftWidth: StyleSheet.hairlineWidth,
    },
    beside: { top: 0, width: '48%', minWidth: 280, maxWidth: 360 },
    below: { left: 0, height: '50%', minHeight: 320, borderTopRightRadius: radius.container },
    header: { flexDirection: 'row', alignItems: 'center', padding: spacing.xs, minHeight: 56 },
    slot: { width: 44, height: 44 },
    titles: { flex: 1, alignItems: 'center' },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    caption: { ...textStyles.caption, color: colors.textTertiary },
    content: { padding: spacing.lg, paddingTop: spacing.sm, gap: spacing.lg },
  }) as const
