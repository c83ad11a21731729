/*
 * Shows the model and the permission mode as small buttons in the composer. Pressing one only puts
 * a kind into the shared sheet store; the sheet that opens makes the change. While a change is
 * unconfirmed, the shared busy store disables both. The pill itself knows nothing of the session
 * and draws what it is given.
 */
import { ChevronDown, Cpu, type LucideIcon } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { useWindowDimensions } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { permissionPresentation } from '@/models/pickers/permission-presentation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { buildComposerTouchLayout } from '../../composer/composer-layout'
import { useComposerPressFallback } from '../../composer/controls/use-composer-press-fallback'
import { useSessionScreen } from '../session-screen-context'
import { permissionModeOrAsk } from './permission-mode'
import { useModelChoice } from './use-model-choice'
import { useSessionCapabilities } from './use-session-capabilities'

interface PillProps {
  label: string
  /**
   * What a screen reader says; without it the visible label is read.
   */
  accessibilityLabel?: string
  icon?: LucideIcon
  /** In place of the icon. */
  mark?: ReactNode
  /** Behind the words. */
  trailing?: ReactNode
  disabled?: boolean
  /** Full access stands out for as long as it is on. */
  tone?: string
  onPress: () => void
  testID?: string
}

/** One setting of the run, with the way to change it. */
export function ComposerRuntimePill({ label, icon: Icon, mark, tone, disabled = false, ...pill }: PillProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { compact } = buildComposerTouchLayout({ screenWidth: useWindowDimensions().width })
  // The tone matters for this one value alone: it colours the icon and the arrow with the accent
  // and the words with the warning colour. Other modes look like no tone at all.
  const isFree = tone === 'bypassPermissions'
  const color = isFree ? colors.statusAccent : colors.textSecondary
  // The pill is at least 34 points high, and 5 more on each side make 44 to touch. A mark that is
  // null or missing gives way to the icon.
  return (
    <Touchable
      accessibilityLabel={pill.accessibilityLabel ?? label}
      disabled={disabled}
      hitSlop={5}
      {...useComposerPressFallback(pill.onPress)}
      style={styles.pill}
      testID={pill.testID}
    >
      {mark ?? (Icon ? <Icon size={iconSize.glyph} strokeWidth={iconStroke.regular} color={color} /> : null)}
      <Text numberOfLines={1} style={[styles.label, isFree && styles.freeLabel]}>
        {label}
      </Text>
      {pill.trailing}
      {/* On a narrow screen the words need its room. */}
      {compact ? null : <ChevronDown size={iconSize.sm} strokeWidth={iconStroke.regular} color={color} />}
    </Touchable>
  )
}

/** The settings that the composer offers while somebody writes. */
export function ComposerRuntimePills() {
  const { t } = useTranslation()
  const { session, sheet, busy } = useSessionScreen()
  const isBusy = useStore(busy)
  const { capabilities } = useSessionCapabilities()
  const { active, selection } = useModelChoice()
  // Stands after the hooks, since React needs them called in the same order at each draw, with or
  // without a session.
  if (!session) return null
  // Falls back to the bare model id when no active option has a label. With neither, or before the
  // capabilities are known, the model pill is left out and the permission pill stands alone.
  const model = active?.label ?? selection?.modelId
  const mode = permissionModeOrAsk(session.permissionMode)
  const { icon, label } = permissionPresentation(mode)
  return (
    <>
      {capabilities && model ? (
        <ComposerRuntimePill
          label={model}
          icon={Cpu}
          disabled={isBusy}
          onPress={() => sheet.set({ kind: 'model' })}
          testID="session.modelPill"
        />
      ) : null}
      <ComposerRuntimePill
        label={label}
        accessibilityLabel={t('models.picker.permissionModeAccessibility', { mode: label })}
        icon={icon}
        tone={mode}
        disabled={isBusy}
        onPress={() => sheet.set({ kind: 'permission' })}
        testID="session.permissionPill"
      />
    </>
  )
}

/**
 * A long model name stops at 200 points; the label may shrink, so it is cut short before it pushes
 * the arrow out.
 */
const createStyles = (colors: Palette) =>
  ({
    pill: {
      minHeight: 34,
      maxWidth: 200,
      flexShrink: 1,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      paddingHorizontal: 10,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary, flexShrink: 1 },
    freeLabel: { color: colors.warningFg },
  }) as const
