/*
 * Draws the two bars that float over the pictures: a header with close, title, draw and share, and
 * a toolbar with undo, redo and submit. Neither keeps state of its own; the owner passes actions
 * in, and a missing action means that it cannot be used now. Both bars build their icon buttons
 * from the same round button, and their colours come from the dark palette throughout.
 */
import { PenLine, Redo2, Share2, Undo2, X } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { activePalettes } from '@/theme/palettes'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

interface LightboxHeaderProps {
  title: string
  onClose: () => void
  annotating: boolean
  /**
   * Without it the draw button is left out altogether, whereas a missing onShare leaves the share
   * button in its place, faded.
   */
  onAnnotate?: () => void
  onShare?: () => void
}

export function LightboxHeader({ title, onClose, annotating, onAnnotate, onShare }: LightboxHeaderProps) {
  const { t } = useTranslation()
  // The inset is added to the padding, so that the buttons stay below the status bar while the bar
  // itself begins at the screen's edge.
  const { top } = useSafeAreaInsets()
  // The title area stays even when the title is empty, because it takes the free width and holds
  // the other buttons at the right edge.
  return (
    <View style={[styles.header, { paddingTop: top + spacing.sm }]}>
      <RoundButton label={t('message.lightbox.close')} onPress={onClose} testID="message.imageLightboxClose">
        <X size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </RoundButton>
      <View style={styles.titleArea}>
        {title ? (
          <View style={[styles.titleFace, styles.face]}>
            <Text numberOfLines={1} style={styles.title}>
              {title}
            </Text>
          </View>
        ) : null}
      </View>
      {onAnnotate ? (
        <RoundButton
          label={t('message.lightbox.annotate')}
          onPress={onAnnotate}
          selected={annotating}
          testID="message.imageLightboxAnnotate"
        >
          <PenLine
            size={iconSize.lg}
            strokeWidth={iconStroke.regular}
            color={annotating ? colors.ctaText : colors.textPrimary}
          />
        </RoundButton>
      ) : null}
      {annotating ? null : (
        <RoundButton label={t('files.browser.exportShare')} onPress={onShare} testID="message.sharePicture">
          <Share2 size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
        </RoundButton>
      )}
    </View>
  )
}

interface AnnotationToolbarProps {
  submitLabel: string
  /**
   * Missing when there is no stroke to take back, which fades the button; redo works the same way.
   */
  undo?: () => void
  redo?: () => void
  onSubmit?: () => void
  /**
   * While true, undo and redo lose their actions, so the marks cannot change under a running
   * submit.
   */
  busy: boolean
}

export function AnnotationToolbar({ submitLabel, undo, redo, onSubmit, busy }: AnnotationToolbarProps) {
  const { t } = useTranslation()
  const { bottom } = useSafeAreaInsets()
  // While busy, submit keeps its fill behind the spinner, since disabledStyle is null then.
  // Without onSubmit its label turns to the secondary colour instead.
  return (
    <View style={[styles.toolbar, { paddingBottom: bottom + spacing.lg }]}>
      <RoundButton label={t('message.lightbox.undo')} onPress={busy ? undefined : undo} testID="message.lightboxUndo">
        <Undo2 size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </RoundButton>
      <RoundButton label={t('message.lightbox.redo')} onPress={busy ? undefined : redo} testID="message.lightboxRedo">
        <Redo2 size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </RoundButton>
      <View style={{ flex: 1 }} />
      <Touchable
        accessibilityLabel={submitLabel}
        accessibilityState={{ busy }}
        disabled={busy}
        disabledStyle={busy ? null : styles.face}
        onPress={onSubmit}
        style={styles.submit}
        testID="message.lightboxSubmit"
      >
        {busy ? <Spinner color={colors.ctaText} /> : null}
        <Text style={[styles.submitText, !onSubmit && { color: colors.textSecondary }]}>{submitLabel}</Text>
      </Touchable>
    </View>
  )
}

interface RoundButtonProps {
  label: string
  onPress?: () => void
  /**
   * Left undefined by buttons that are not toggles.
   */
  selected?: boolean
  children: ReactNode
  testID: string
}

/**
 * The face stays opaque to the same degree whether or not there is an action; the fading is put on
 * the inner view that holds the icon.
 */
function RoundButton({ label, onPress, selected, children, testID }: RoundButtonProps) {
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityState={{ selected }}
      disabledStyle={null}
      onPress={onPress}
      style={[styles.round, styles.face, selected && styles.selected]}
      testID={testID}
    >
      {/* Only the sign fades: what is behind must not show through. */}
      <View style={!onPress && mobileInteractionStyles.disabled}>{children}</View>
    </Touchable>
  )
}

/** Pictures stand on black in either mode. */
const colors = activePalettes.dark
/**
 * Absolute, so the bars lie over the pages and take no room from them. The const assertion keeps
 * values such as 'absolute' as literal types, which the style props demand.
 */
const bar = { position: 'absolute', left: 0, right: 0, flexDirection: 'row', alignItems: 'center' } as const
/**
 * Later entries in a style array win, so selected must follow face to replace its background. In
 * titleArea, minWidth 0 lets a long title shrink to one cut line rather than push the buttons out.
 */
const styles = {
  header: { ...bar, top: 0, gap: spacing.md, paddingHorizontal: spacing.lg },
  toolbar: { ...bar, bottom: 0, gap: spacing.sm, paddingHorizontal: spacing.lg },
  titleArea: { flex: 1, minWidth: 0, alignItems: 'center' },
  // The picture lies behind, in any colour.
  titleFace: {
    maxWidth: '100%',
    paddingVertical: spacing.xs,
    paddingHorizontal: spacing.md,
    borderRadius: radius.pill,
  },
  title: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textPrimary },
  round: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center', borderRadius: radius.pill },
  face: { backgroundColor: colors.surfaceTranslucent },
  selected: { backgroundColor: colors.cta },
  submit: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: spacing.sm,
    minHeight: 44,
    paddingHorizontal: spacing.xl,
    borderRadius: radius.pill,
    backgroundColor: colors.cta,
  },
  submitText: { ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: colors.ctaText },
} as const
