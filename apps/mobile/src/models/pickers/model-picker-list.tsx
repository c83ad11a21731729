/*
 * Draws the models of an agent as rows, grouped by provider where that is known and as one flat
 * group otherwise. Both kinds of input are first turned into a common row face holding texts,
 * flags and press handlers, and one component draws that face. Choices are only reported through
 * callbacks; the selection, efforts and speeds come in as props. On the side, layout events of
 * groups and rows are added up so that the caller can learn where the selected row lies.
 */
import { SlidersHorizontal } from 'lucide-react-native'
import { Fragment, type ReactNode, useRef } from 'react'
import { type LayoutChangeEvent, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { MobileAgentCapabilities, MobileModelOption } from '@/device-link/provider/catalogs/agent-capabilities'
import type { DeviceApiKeyStatus } from '@/device-link/provider/device-model-meta'
import { useTranslation } from '@/i18n/use-translation'
import { groupBy } from '@/lib/group-by'
import { asRecord } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { MobileModelIconMark } from '../marks/provider-mark'
import { mobileProviderAccountTitle } from '../providers/provider-account-title'
import {
  budgetDisabledHint,
  budgetRowDisabled,
  effortLabelFor,
  isSelectedRow,
  modelRowAccessibilityLabel,
  type RowMemory,
  type RowModel,
  type RowProvider,
  rowEffortOf,
  rowFastEditable,
  rowFastOn,
} from './model-row-texts'

/**
 * The unknown fields are not interpreted here: routing and logoKind are passed to the mark, and
 * the provider as a whole to the function that makes the heading.
 */
export interface PickerProvider extends RowProvider {
  routing?: unknown
  logoKind?: unknown
  openAiAccount?: unknown
  subscriptionAccount?: unknown
}
export interface PickerModel extends RowModel {
  id: string
  displayName: string
  icon?: unknown
  contextWindow?: number
  supportsFastMode?: boolean
  supportsUltrafastMode?: boolean
}
/**
 * Callers may hang more fields on their rows: the list is generic and hands the very same row
 * object back when it is pressed.
 */
export interface PickerRow {
  provider: PickerProvider
  model: PickerModel
}

interface PickerListProps<Row extends PickerRow> {
  /**
   * These win: flat options are drawn only when there is not a single provider row.
   */
  providerRows: readonly Row[]
  /** Where the computer does not say who delivers its models. */
  flatOptions: readonly MobileModelOption[]
  activeModelId?: string
  activeSourceId?: string | null
  /**
   * Matters only while both lists are empty; rows already there stay on screen during loading.
   */
  loading?: boolean
  disabled?: boolean
  emptyHint?: string
  loadingHint?: string
  onSelectProviderRow?: (row: Row) => void
  onSelectFlatModel?: (option: MobileModelOption) => void
  rowStyle?: StyleProp<ViewStyle>
  /** Without it rows say nothing of efforts and speeds. */
  agentKind?: AgentKind
  capabilities?: MobileAgentCapabilities | null
  selectedEffort?: string
  selectedFastMode?: FastMode
  /** Draws the list again when it changes: hand over a new one then. */
  modelMemory?: RowMemory
  /**
   * Left out, it counts as 'unknown'.
   */
  apiKeyStatus?: DeviceApiKeyStatus | 'unknown'
  /**
   * A flat option reports a null providerId.
   */
  onOpenOptions?: (model: { providerId: string | null; modelId: string }) => void
  /**
   * Receives the group's top plus the row's top within it. It may be called again, with the same
   * value too, whenever a group or the selected row is laid out.
   */
  onSelectedRowLayout?: (top: number) => void
  testID?: string
}

/**
 * Stands in for a provider id where flat options are laid out, so they can use the same place
 * tracking.
 */
const FLAT = '__flat__'

/** The models of an agent, by who delivers them, each with what choosing it would bring. */
export function MobileModelPickerList<Row extends PickerRow>(props: PickerListProps<Row>) {
  const { providerRows, flatOptions, loading = false, testID } = props
  const { t } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const place = useSelectedPlace(props.onSelectedRowLayout)
  // The separator belongs to the row below it, so the first row of a group has none. Only the
  // selected row listens for its layout.
  const draw = (row: RowFace, groupId: string, index: number) => (
    <Fragment key={row.id}>
      {index > 0 ? <View style={styles.separator} /> : null}
      <ModelRow
        {...row}
        rowStyle={props.rowStyle}
        onLayout={row.selected ? place.rowLaidOut(groupId) : undefined}
        testID={testID && `${testID}.${row.id}`}
      />
    </Fragment>
  )
  if (providerRows.length > 0) {
    // The groups are returned without a view around them, so each one's y is measured within the
    // caller's container. A wrapper here would shift the reported place.
    return [...groupBy(providerRows, ({ provider }) => provider.id)].map(([providerId, rows]) => (
      <View key={providerId} onLayout={place.groupLaidOut(providerId)} style={styles.group}>
        <Text numberOfLines={1} style={styles.heading}>
          {mobileProviderAccountTitle((rows[0] as Row).provider)}
        </Text>
        {rows.map((row, index) => draw(providerRowFace(row, props, t), providerId, index))}
      </View>
    ))
  }
  if (flatOptions.length > 0) {
    return (
      <View onLayout={place.groupLaidOut(FLAT)} style={styles.group}>
        {flatOptions.map((option, index) => draw(flatRowFace(option, props, t), FLAT, index))}
      </View>
    )
  }
  const { loadingHint = t('models.picker.loadingDefault'), emptyHint = t('models.picker.emptyDefault') } = props
  return <Text style={styles.nothing}>{loading ? loadingHint : emptyHint}</Text>
}

/** Tells where the selected row lies, in whichever order it and its group are laid out. */
function useSelectedPlace(tell: ((top: number) => void) | undefined) {
  // Kept in refs, because storing a measurement must not cause another drawing.
  const groups = useRef(new Map<string, number>())
  const selected = useRef<{ groupId: string; top: number } | null>(null)
  // With the group at 120 and the row at 40 within it, 160 is told. Until both are known nothing
  // is told, and the check is on the type because 0 is a valid top for the first group.
  const report = () => {
    const groupTop = selected.current && groups.current.get(selected.current.groupId)
    if (selected.current && typeof groupTop === 'number') tell?.(groupTop + selected.current.top)
  }
  return {
    groupLaidOut: (groupId: string) => (event: LayoutChangeEvent) => {
      // Any group's layout reports again, so the place is corrected when groups above the selected
      // row grow or shrink.
      groups.current.set(groupId, event.nativeEvent.layout.y)
      report()
    },
    rowLaidOut: (groupId: string) => (event: LayoutChangeEvent) => {
      // The group is stored with the row, as the selection may move to another provider, whose top
      // must then be added instead.
      selected.current = { groupId, top: event.nativeEvent.layout.y }
      report()
    },
  }
}

type Translate = ReturnType<typeof useTranslation>['t']

/**
 * All that a row needs to be drawn, whichever input it came from. Without options the row has no
 * options button.
 */
interface RowFace {
  id: string
  title: string
  details: string
  hint?: string
  mark?: ReactNode
  selected: boolean
  disabled: boolean
  accessibilityLabel: string
  onPress: () => void
  options?: { label: string; disabled: boolean; onPress: () => void }
}

/**
 * False gives null, so callers can filter it out; true and 'ultrafast' each have their own label.
 */
export const fastLabelOf = (fastMode: FastMode, t: Translate): string | null =>
  fastMode ? t(fastMode === 'ultrafast' ? 'models.options.speed.ultrafast' : 'models.options.fastMode') : null

function providerRowFace<Row extends PickerRow>(row: Row, props: PickerListProps<Row>, t: Translate): RowFace {
  const { provider, model } = row
  const { agentKind, capabilities = null, modelMemory: memory, onOpenOptions, disabled = false } = props
  const { activeModelId, activeSourceId, selectedEffort = '', selectedFastMode = false } = props
  // Effort and speed must be looked up for the same model, provider and agent, so both calls below
  // spread this.
  const identity = { model, providerId: provider.id, agentKind, memory }
  // Both model and provider are handed over, as one model may be listed under several providers.
  const selected = isSelectedRow({ modelId: model.id, activeModelId, providerId: provider.id, activeSourceId })
  // Such a row cannot be pressed, shows a hint saying why, and loses its options button.
  const lacksKey = budgetRowDisabled(model.id, props.apiKeyStatus ?? 'unknown', provider)
  // Capabilities that are not known yet count as no fast mode here.
  const hasFastModeCap = capabilities?.hasFastMode === true
  const fastEditable = rowFastEditable({ provider, modelId: model.id, agentKind, hasFastModeCap })
  // Without an agent there is no effort to tell, and the row's details leave it out.
  const effort = agentKind ? rowEffortOf({ ...identity, selected, liveEffort: selectedEffort }) : null
  const effortLabel = effort && effortLabelFor(model, effort, capabilities)
  const fastMode = rowFastOn({ ...identity, selected, liveFastMode: selectedFastMode, fastEditable })
  const fastLabel = fastLabelOf(fastMode, t)
  const isSubscription = asRecord(provider.access)?.kind === 'subscription'
  const subscriptionLabel = isSubscription ? t('models.picker.subscriptionBadge') : null
  const baseLabel = t('models.picker.selectProviderModelAccessibility', {
    provider: provider.name,
    model: model.displayName,
  })
  // The options need something to set and somewhere to put it: the selected row changes live
  // values, the others need a memory. An unselected model with three efforts but no memory
  // therefore gets no button.
  const hasOptions = agentKind && !lacksKey && (model.efforts.length > 0 || fastEditable) && (selected || memory)
  // Labels that are null or empty are dropped before joining, so a row with only an effort and a
  // speed reads as two parts with one dot between them.
  return {
    id: model.id,
    title: model.displayName,
    details: [subscriptionLabel, effortLabel, fastLabel].filter(Boolean).join(' · '),
    hint: lacksKey ? budgetDisabledHint() : undefined,
    mark: (
      <MobileModelIconMark
        icon={model.icon}
        providerId={provider.id}
        name={provider.name}
        routing={provider.routing}
        logoKind={provider.logoKind}
      />
    ),
    selected,
    disabled: disabled || lacksKey,
    accessibilityLabel: modelRowAccessibilityLabel({
      baseLabel,
      subscriptionLabel,
      effortLabel: effortLabel && t('models.options.reasoningEffortAccessibility', { label: effortLabel }),
      fastLabel,
    }),
    onPress: () => props.onSelectProviderRow?.(row),
    options:
      hasOptions && onOpenOptions
        ? {
            label: t('models.picker.configureAccessibility', { model: model.displayName }),
            disabled,
            // Opening the options does not choose the model.
            onPress: () => onOpenOptions({ providerId: provider.id, modelId: model.id }),
          }
        : undefined,
  }
}

function flatRowFace<Row extends PickerRow>(
  option: MobileModelOption,
  props: PickerListProps<Row>,
  t: Translate,
): RowFace {
  const { agentKind, capabilities = null, onOpenOptions, disabled = false } = props
  const { activeModelId, selectedEffort = '', selectedFastMode = false } = props
  // Flat options name no provider, so the model id alone decides.
  const selected = option.id === activeModelId
  const isFastCapable = Boolean(agentKind) && capabilities?.hasFastMode === true && option.supportsFastMode
  // No memory is passed, since remembered choices are filed under a provider id and there is none
  // here.
  const effort = agentKind
    ? rowEffortOf({ model: option, providerId: null, selected, liveEffort: selectedEffort, agentKind })
    : null
  const effortLabel = effort && effortLabelFor(option, effort, capabilities)
  // If all conditions hold, the expression yields selectedFastMode itself, so 'ultrafast' keeps
  // its own label instead of becoming a plain true.
  const fastLabel = fastLabelOf(isFastCapable && selected && selectedFastMode, t)
  // Only the selected option can be configured: for any other the options view would need a
  // provider id to store the choice.
  const hasOptions = agentKind && selected && (option.efforts.length > 0 || isFastCapable)
  return {
    id: option.id,
    title: option.label,
    details: [effortLabel, fastLabel].filter(Boolean).join(' · '),
    selected,
    disabled,
    accessibilityLabel: modelRowAccessibilityLabel({
      baseLabel: t('models.picker.selectModelAccessibility', { model: option.label }),
      effortLabel: effortLabel && t('models.options.reasoningEffortAccessibility', { label: effortLabel }),
      fastLabel,
    }),
    onPress: () => props.onSelectFlatModel?.(option),
    options:
      hasOptions && onOpenOptions
        ? {
            label: t('models.picker.configureAccessibility', { model: option.label }),
            disabled,
            onPress: () => onOpenOptions({ providerId: null, modelId: option.id }),
          }
        : undefined,
  }
}

interface ModelRowProps extends RowFace {
  rowStyle?: StyleProp<ViewStyle>
  onLayout?: (event: LayoutChangeEvent) => void
  testID?: string
}

/**
 * The row and its options button are siblings in one line, so pressing the button does not press
 * the row. Each has its own disabled flag.
 */
function ModelRow(props: ModelRowProps) {
  const { title, details, hint, mark, selected, disabled, options, testID } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // The dimmed style is tied to the hint: a row without its key is faded, whereas a list that is
  // disabled as a whole does not get this style.
  return (
    <View onLayout={props.onLayout} style={styles.line}>
      <Touchable
        accessibilityLabel={props.accessibilityLabel}
        accessibilityState={{ selected }}
        disabled={disabled}
        disabledStyle={hint ? styles.lacking : undefined}
        onPress={props.onPress}
        style={[styles.row, props.rowStyle]}
        testID={testID}
      >
        {mark}
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.title}>
            {title}
          </Text>
          {details ? (
            <Text numberOfLines={1} style={styles.detail}>
              {details}
            </Text>
          ) : null}
          {hint ? <Text style={styles.detail}>{hint}</Text> : null}
        </View>
        {selected ? <ChosenMark /> : null}
      </Touchable>
      {options ? (
        <Touchable
          accessibilityLabel={options.label}
          disabled={options.disabled}
          onPress={options.onPress}
          style={styles.options}
          testID={testID && `${testID}.optionsButton`}
        >
          <SlidersHorizontal size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        </Touchable>
      ) : null}
    </View>
  )
}

/**
 * The negative margin of a row cancels its padding at the sides, so its content lines up with the
 * heading while the touch area reaches further out. The minWidth of 0 lets long titles shrink and
 * be cut off instead of pushing the mark aside.
 */
const createStyles = (colors: Palette) =>
  ({
    group: { paddingTop: spacing.lg },
    heading: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    separator: { height: StyleSheet.hairlineWidth, backgroundColor: colors.border },
    line: { flexDirection: 'row', alignItems: 'center' },
    row: {
      flex: 1,
      minHeight: 52,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      padding: spacing.sm,
      marginHorizontal: -spacing.sm,
    },
    lacking: { opacity: 0.45 },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.body, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    options: { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' },
    nothing: { ...textStyles.bodySmall, color: colors.textSecondary, textAlign: 'center', paddingVertical: spacing.xl },
  }) as const
