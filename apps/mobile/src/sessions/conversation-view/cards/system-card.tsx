/*
 * Draws the entries that the system adds to a conversation, choosing a component by the entry's
 * type. Boundaries and agent switches become divider pills that unfold when there is text to read,
 * an interrupted turn becomes a row with a status icon, and types without a component of their own
 * become a bordered card. Boundaries and plain cards get their words from
 * `formatMobileSystemCard`; agent switches and resumed turns work out theirs here from the same
 * kind of unchecked record. Each unfolding component keeps its own local state, which is lost when
 * it unmounts.
 */
import { ArrowLeftRight, Check, Layers, RefreshCw, Target, X } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { readText, type UnknownRecord } from '@/lib/read-record'
import { redactSensitiveText } from '@/lib/redaction'
import { withKeys } from '@/lib/with-keys'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { useModelName } from '@/models/providers/use-model-name'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import {
  getMobileAutoResumePresentation,
  type MobileAutoResumePresentation,
  toggleMobileAutoResumeExpanded,
} from '../../conversation/errors/auto-resume'
import { formatAgentSwitchLocationLabel } from './agent-switch-location'
import { DividerPill } from './divider-pill'
import { InputHandoffRecordRow } from './input-handoff-record-row'
import { formatMobileSystemCard } from './system-card-text'

interface MobileSystemCardProps {
  type: string
  /**
   * The values have unknown types, so the cards read or compare them with care rather than trust
   * their shape.
   */
  data: UnknownRecord
  /** The computer of the conversation, which knows what its models are called. */
  deviceId: string
  /**
   * Reaches only the `auto-resume` row; left out, it counts as false.
   */
  autoResumeInFlight?: boolean
}

/**
 * A type in this set is drawn as a pill instead of a card. Its names are also in the set of known
 * titles in the text formatter; a name added only here would be headed by the `other` title.
 */
const BOUNDARIES = new Set(['compact', 'goal-complete', 'goal-resumed', 'context-rebuild'])

/** What the system, not a person or an agent, put into the conversation. */
export function MobileSystemCard({ type, data, deviceId, autoResumeInFlight = false }: MobileSystemCardProps) {
  if (BOUNDARIES.has(type)) return <MobileBoundaryNotice type={type} data={data} />
  if (type === 'agent-switch') return <MobileAgentSwitchCard data={data} deviceId={deviceId} />
  if (type === 'input-handoff') return <InputHandoffRecordRow data={data} />
  if (type === 'auto-resume') return <MobileAutoResumeActionRow data={data} inFlight={autoResumeInFlight} />
  return <GenericCard type={type} data={data} />
}

/** The conversation was shortened or rebuilt, or a goal reached. */
export function MobileBoundaryNotice({ type, data }: { type: string; data: UnknownRecord }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [expanded, setExpanded] = useState(false)
  const card = formatMobileSystemCard(type, data)
  // A compact notice gets an extra spoken prefix, while the visible pill shows the title alone.
  const name = type === 'compact' ? `${t('message.systemCard.compact.aria')} · ${card.title}` : card.title
  // A body of nothing but blanks does not count, so the pill then has no press handler and no
  // chevron, and its spoken label does not offer to expand.
  const canOpen = Boolean(card.body?.trim())
  const Glyph = type === 'compact' ? Layers : type === 'context-rebuild' ? RefreshCw : Target
  return (
    <DividerPill
      accessibilityLabel={
        canOpen ? t(`message.renderer.${expanded ? 'collapse' : 'expand'}Row`, { label: name }) : name
      }
      expanded={expanded}
      onPress={canOpen ? () => setExpanded(!expanded) : undefined}
      testID={`message.systemCard.${type}`}
      details={
        <>
          {card.subtitle ? <Text style={styles.caption}>{card.subtitle}</Text> : null}
          <Text selectable style={styles.text}>
            {card.body}
          </Text>
        </>
      }
    >
      <Glyph size={iconSize.xs} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      <Text numberOfLines={1} style={styles.pillText}>
        {card.title}
      </Text>
      {canOpen ? <Chevron direction={expanded ? 'down' : 'right'} size={iconSize.xs} /> : null}
    </DividerPill>
  )
}

/** Another agent or model took over. */
export function MobileAgentSwitchCard({ data, deviceId }: { data: UnknownRecord; deviceId: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [expanded, setExpanded] = useState(false)
  // Model names depend on the computer, so the hook is bound to its id once and the function it
  // returns names both sides of the switch.
  const nameModel = useModelName(deviceId)
  const fromModel = nameModel(data.fromAgentKind, readText(data.fromModel) ?? '')
  const toModel = nameModel(data.toAgentKind, readText(data.toModel) ?? '')
  // An empty handoff means there is nothing to unfold: the press handler, the chevron and the
  // "view handoff" label all hang on this text.
  const handoff = readText(data.handoff) ?? ''
  const modelOnly = data.modelOnly === true
  const [from, to] = [mobileAgentLabel(data.fromAgentKind), mobileAgentLabel(data.toAgentKind)]
  // A change of model alone names both models, as in "A → B". A change of agent prefers the label
  // with locations and falls back to the two agent names when the formatter returns null or
  // undefined.
  const label = modelOnly
    ? `${fromModel} → ${toModel}`
    : (formatAgentSwitchLocationLabel(data, t) ?? t('message.renderer.agentSwitchLabel', { from, to }))
  const isFallback = data.nativeHistory === 'fallback'
  // The new model is noted only when the agent changed, since a model-only label already names it.
  // A fallback of the history outranks `resumed`: with both set, only the fallback note appears.
  // Entries that don't apply are false or empty and are filtered out, so the joined title has no
  // stray dots.
  const notes = [
    !modelOnly && toModel,
    (data.resumed === true || isFallback) &&
      t(`message.renderer.${isFallback ? 'sessionFallbackPill' : 'sessionResumedPill'}`),
  ].filter(Boolean)
  return (
    <DividerPill
      accessibilityLabel={handoff ? t('message.renderer.agentSwitchViewHandoff', { label }) : label}
      expanded={expanded}
      onPress={handoff ? () => setExpanded(!expanded) : undefined}
      testID="message.systemCard.agent-switch"
      details={
        <>
          <Text style={styles.caption}>{t('message.renderer.handoffContentDesc')}</Text>
          <Text selectable style={styles.text}>
            {handoff}
          </Text>
        </>
      }
    >
      <ArrowLeftRight size={iconSize.xs} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      <Text numberOfLines={1} style={styles.pillText}>
        {[label, ...notes].join(' · ')}
      </Text>
      {handoff ? <Chevron direction={expanded ? 'down' : 'right'} size={iconSize.xs} /> : null}
    </DividerPill>
  )
}

/**
 * Picks the translation key, below `message.systemCard.autoResume`, and the values to fill in. The
 * order of the tests is the ranking: a known cause comes before the state, so a live resume with
 * `usageLimitReset` reads `usageReset`, not `pending`. A live one without such a cause, on attempt
 * 2 of 5 with progress, gives `pendingWithProgress` with attempt 2 and total 5.
 */
function autoResumeTitle({ info, state, hasProgress }: MobileAutoResumePresentation): [string, object?] {
  if (info.groupSwitchPending) return ['groupSwitchPending']
  if (info.agentSwitch) return [`agentSwitch.${info.agentSwitch.cause}`, info.agentSwitch]
  if (info.agentReconnect)
    return info.agentReconnect.computer ? ['agentReconnect.named', info.agentReconnect] : ['agentReconnect.unnamed']
  if (info.groupSwitch) return ['groupSwitch']
  if (info.usageLimitReset) return ['usageReset']
  if (state === 'live')
    return hasProgress ? ['pendingWithProgress', { attempt: info.attempt, total: info.maxAttempts }] : ['pending']
  // The caller has already returned for `separator`, so what lands on `neutral` here is any other
  // state that is neither live, succeeded nor failed.
  return [state === 'succeeded' || state === 'failed' ? state : 'neutral']
}

/** A turn that was interrupted and taken up again. */
export function MobileAutoResumeActionRow({ data, inFlight }: { data: UnknownRecord; inFlight: boolean }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [wasExpanded, setExpanded] = useState(false)
  // `inFlight` comes from outside the record, so the same data can give another presentation once
  // the resume starts or ends.
  const presentation = getMobileAutoResumePresentation(data, inFlight)
  const { state, summary, canExpand, hasProgress, info } = presentation
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular, color: colors.textTertiary }
  // A separator is a bare pill with nothing to press. This early return must stay below the hooks,
  // as the state can change between renders and React needs the same hooks in the same order.
  if (state === 'separator') {
    const label = t('message.systemCard.autoResume.separator')
    return (
      <DividerPill accessibilityLabel={label} testID="message.systemCard.auto-resume-separator">
        <RefreshCw {...look} size={iconSize.xs} />
        <Text style={styles.pillText}>{label}</Text>
      </DividerPill>
    )
  }
  // The user's choice and the present possibility are kept apart. A row left open closes as soon
  // as `canExpand` turns false, with no effect needed to reset the stored choice.
  const expanded = wasExpanded && canExpand
  const [key, values] = autoResumeTitle(presentation)
  // Some titles come without values; spreading undefined gives an empty object, so `t` gets an
  // object either way.
  const title = t(`message.systemCard.autoResume.${key}`, { ...values })
  // Only three states have an icon of their own; the lookup below falls back to the refresh arrow
  // for the rest.
  const icons: Record<string, ReactNode> = {
    live: <Spinner size={iconSize.sm} color={colors.textTertiary} />,
    succeeded: <Check {...look} />,
    failed: <X {...look} />,
  }
  // The summary sits beside the title and is also spoken with it, as the icon is hidden from
  // screen readers. Error text goes through `redactSensitiveText` before it is drawn as selectable
  // text. The session total is tested against undefined, so a total of 0 is still shown; attempt
  // and total share one line, and the separator appears only when both are there.
  return (
    <View testID="message.systemCard.auto-resume">
      <Touchable
        accessibilityLabel={summary ? `${title}: ${summary}` : title}
        accessibilityState={canExpand ? { expanded } : undefined}
        disabled={!canExpand}
        disabledStyle={null}
        onPress={() => setExpanded((value) => toggleMobileAutoResumeExpanded(value, canExpand))}
        style={styles.resumeHeader}
      >
        <View aria-hidden>{icons[state] ?? <RefreshCw {...look} />}</View>
        <Text numberOfLines={1} style={styles.resumeTitle}>
          {title}
        </Text>
        <Text numberOfLines={1} style={styles.resumeSummary}>
          {summary}
        </Text>
        {canExpand ? <Chevron direction={expanded ? 'down' : 'right'} size={iconSize.glyph} /> : null}
      </Touchable>
      {expanded ? (
        <View style={styles.resumeDetails}>
          {info.error ? (
            <>
              <Text style={styles.caption}>{t('message.systemCard.autoResume.detail.reason')}</Text>
              <Text selectable style={styles.text}>
                {redactSensitiveText(info.error)}
              </Text>
            </>
          ) : null}
          {hasProgress || info.sessionTotal !== undefined ? (
            <Text style={styles.caption}>
              {[
                hasProgress &&
                  t('message.systemCard.autoResume.detail.attempt', { attempt: info.attempt, total: info.maxAttempts }),
                info.sessionTotal !== undefined &&
                  t('message.systemCard.autoResume.detail.sessionTotal', { count: info.sessionTotal }),
              ]
                .filter(Boolean)
                .join(' · ')}
            </Text>
          ) : null}
        </View>
      ) : null}
    </View>
  )
}

/**
 * The fallback for types without a component of their own. It has no fold: subtitle and body are
 * drawn only when they hold text, and the rows follow in the formatter's order, keyed by label
 * because they carry no id.
 */
function GenericCard({ type, data }: { type: string; data: UnknownRecord }) {
  const styles = useThemedStyles(createStyles)
  const card = formatMobileSystemCard(type, data)
  return (
    <View style={styles.card} testID={`message.systemCard.${type}`}>
      <Text style={styles.cardTitle}>{card.title}</Text>
      {[card.subtitle, card.body].map((part) =>
        part ? (
          <Text key={part} selectable style={styles.text}>
            {part}
          </Text>
        ) : null,
      )}
      {withKeys(card.rows, ({ label }) => label).map(({ key, item: row }) => (
        <View key={key} style={styles.cardRow}>
          <Text numberOfLines={1} style={styles.cardLabel}>
            {row.label}
          </Text>
          <Text selectable style={styles.cardValue}>
            {row.value}
          </Text>
        </View>
      ))}
    </View>
  )
}

/**
 * The resume details are indented by the icon's width plus the header's gap, so they line up under
 * the title; a change to either in the header needs the same change here. Card labels have a fixed
 * width, which makes the values of all rows start in one column.
 */
const createStyles = (colors: Palette) =>
  ({
    pillText: { ...textStyles.caption, flexShrink: 1, color: colors.textTertiary, fontVariant: ['tabular-nums'] },
    caption: { ...textStyles.caption, color: colors.textTertiary },
    text: { ...textStyles.footnote, color: colors.textPrimary },
    resumeHeader: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    resumeTitle: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    resumeSummary: { ...textStyles.footnote, flex: 1, color: colors.textTertiary },
    resumeDetails: { gap: spacing.xs, paddingLeft: iconSize.sm + spacing.sm, paddingBottom: spacing.sm },
    card: {
      gap: spacing.sm,
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    cardTitle: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.textPrimary },
    cardRow: { flexDirection: 'row', gap: spacing.md },
    cardLabel: { ...textStyles.footnote, width: 112, color: colors.textSecondary },
    cardValue: { ...textStyles.footnote, flex: 1, color: colors.textPrimary },
  }) as const
