/*
 * Draws one tab for each agent kind and passes a press on another tab to the caller. It holds no
 * choice of its own: the highlight follows value, so it moves only when the caller hands in a new
 * one. Its only state is whether a change is under way, and during that time the whole row of tabs
 * is disabled.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { MobileAgentMark } from '../marks/agent-mark'

/**
 * The Record type makes the compiler ask for a label as soon as a new agent kind is added.
 */
const LABELS: Record<AgentKind, string> = { 'claude-code': 'Claude', codex: 'Codex', pi: 'Pi' }

interface SwitcherProps {
  /** The agent whose models are shown. */
  value: AgentKind
  /**
   * The tabs stay disabled until this promise settles, so it should last as long as the switch
   * does.
   */
  onChange: (agent: AgentKind) => Promise<void>
  disabled?: boolean
}

/** Leads to the models of another agent. */
export function MobileAgentSwitcher({ value, onChange, disabled = false }: SwitcherProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const [isChanging, setChanging] = useState(false)
  const change = (agent: AgentKind) => {
    // A press on the current tab ends here, without disabling the tabs or calling the caller.
    if (agent === value) return
    setChanging(true)
    // Using finally frees the tabs after a failed change as well as after a successful one.
    void onChange(agent).finally(() => setChanging(false))
  }
  return (
    <View accessibilityRole="tablist" style={styles.tabs}>
      {AGENT_KINDS.map((agent) => {
        const selected = agent === value
        // Mark and label share this colour, which has to stand out from the filled background of
        // the selected tab.
        const color = selected ? colors.ctaText : colors.textSecondary
        return (
          <Touchable
            key={agent}
            accessibilityRole="tab"
            accessibilityLabel={t('models.agentSwitch.browseAccessibility', { agent: LABELS[agent] })}
            accessibilityState={{ selected }}
            disabled={disabled || isChanging}
            onPress={() => change(agent)}
            style={styles.tab}
            testID={`models.agent.${agent}`}
          >
            <View style={[styles.face, selected && styles.selected]}>
              <MobileAgentMark agentKind={agent} color={color} size={iconSize.md} />
              <Text numberOfLines={1} style={[styles.label, { color }]}>
                {LABELS[agent]}
              </Text>
            </View>
          </Touchable>
        )
      })}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    tabs: { flexDirection: 'row', gap: spacing.sm },
    // As high as a finger needs, around a face like that of the other choices.
    tab: { flex: 1, minHeight: 44, justifyContent: 'center' },
    face: {
      minHeight: 32,
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.sm,
      borderRadius: radius.pill,
    },
    selected: { backgroundColor: colors.cta },
    label: { ...textStyles.footnote, fontWeight: fontWeight.medium, flexShrink: 1 },
  }) as const
