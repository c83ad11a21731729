/*
 * Shows the options of one model: its facts, a choice of speed and a choice of reasoning effort.
 * The same view serves the model in use and the others. For the one in use, choices go to the live
 * callbacks; for another they are written to the model memory under agent, provider and model. The
 * view keeps no state, so a new choice shows only once the caller draws it again with new values
 * or a new reading of the memory.
 */
import { View } from 'react-native'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { MobileAgentCapabilities } from '@/device-link/provider/catalogs/agent-capabilities'
import type { ModelPricing } from '@/device-link/provider/device-model-meta'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { ChosenMark } from '@/ui/buttons/chosen-mark'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import type { PickerModel, PickerProvider } from './model-picker-list'
import {
  buildRowMetaLine,
  effortLabelFor,
  presentPickerPrice,
  type RowMemory,
  rowEffortOf,
  rowFastOn,
} from './model-row-texts'

/** Remembers choices for models that are not in use. */
export interface OptionsMemory extends RowMemory {
  /**
   * Both setters file a choice under agent, provider and model together, so one model can hold
   * different choices at two providers.
   */
  setEffort(agentKind: AgentKind, providerId: string, modelId: string, effort: string): void
  setFast(agentKind: AgentKind, providerId: string, modelId: string, fastMode: FastMode): void
}

interface OptionsProps {
  model: PickerModel
  provider: PickerProvider | null
  /**
   * When null there is nothing to file a choice under, so choices for a model not in use are then
   * ignored.
   */
  providerId: string | null
  contextWindow: number
  /** The model is the one in use: choices change the task itself. */
  selected: boolean
  /**
   * The live values are handed to the row helpers along with the memory and the selected flag.
   */
  selectedEffort: string
  selectedFastMode: FastMode
  onChangeSelectedEffort?: (effort: string) => void
  onChangeSelectedFastMode?: (fastMode: FastMode) => void
  modelMemory?: OptionsMemory
  agentKind: AgentKind
  capabilities: MobileAgentCapabilities | null
  /**
   * Decided by the caller. When false, neither the speeds nor the switch is drawn.
   */
  fastEditable: boolean
  pricing?: ModelPricing | null
  disabled?: boolean
  /**
   * The base for the ids of the controls: with "sheet" the fast speed becomes "sheet.speed.fast".
   * Without it they get none.
   */
  testID?: string
}

/**
 * Each pair joins the name used in translation keys and test ids with the FastMode value it stands
 * for. The first two values are booleans, so comparing with them must be strict.
 */
const SPEEDS = [
  ['standard', false],
  ['fast', true],
  ['ultrafast', 'ultrafast'],
] as const

/** How hard and how fast a model works, and what it costs. */
export function ModelOptionsSheetView(props: OptionsProps) {
  const { model, providerId, selected, agentKind, modelMemory, fastEditable, disabled = false, testID } = props
  const { t } = useTranslation()
  const row = { model, providerId, selected, agentKind, memory: modelMemory }
  // Effort and speed are read through the same helpers as in the model list, so the row and this
  // sheet follow one rule.
  const shownEffort = rowEffortOf({ ...row, liveEffort: props.selectedEffort })
  const fastMode = rowFastOn({ ...row, liveFastMode: props.selectedFastMode, fastEditable })
  // For the model in use, pressing the ultrafast row calls onChangeSelectedFastMode('ultrafast');
  // for another, the same value goes to setFast.
  const changeFast = (next: FastMode) => {
    if (selected) props.onChangeSelectedFastMode?.(next)
    else if (providerId !== null) modelMemory?.setFast(agentKind, providerId, model.id, next)
  }
  const changeEffort = (next: string) => {
    if (selected) props.onChangeSelectedEffort?.(next)
    else if (providerId !== null) modelMemory?.setEffort(agentKind, providerId, model.id, next)
  }
  const speedLabel = t('models.options.speed.label')
  // Three radio rows appear only for a codex model that supports ultrafast. Other models with an
  // editable speed get a switch, which is on for any value but false and hands back only true or
  // false. A model without efforts gets no effort group.
  return (
    <>
      <Facts {...props} />
      {fastEditable && agentKind === 'codex' && model.supportsUltrafastMode ? (
        <ContextSheetGroup label={speedLabel}>
          {SPEEDS.map(([name, value]) => (
            <ChoiceRow
              key={name}
              role="radio"
              label={t(`models.options.speed.${name}`)}
              chosen={fastMode === value}
              disabled={disabled}
              onPress={() => changeFast(value)}
              testID={testID && `${testID}.speed.${name}`}
            />
          ))}
        </ContextSheetGroup>
      ) : fastEditable ? (
        <ContextSheetGroup>
          <ContextSheetRow
            label={t('models.options.fastMode')}
            trailing={
              <NativeSwitch
                accessibilityLabel={t('models.options.fastMode')}
                value={fastMode !== false}
                onValueChange={changeFast}
                disabled={disabled}
                testID={testID && `${testID}.fast`}
              />
            }
          />
        </ContextSheetGroup>
      ) : null}
      {model.efforts.length > 0 ? (
        <ContextSheetGroup label={t('models.options.reasoningEffort')}>
          {model.efforts.map((effort) => {
            // The label is only for show and for the screen reader; comparing, storing and test
            // ids use the raw effort.
            const label = effortLabelFor(model, effort, props.capabilities)
            return (
              <ChoiceRow
                key={effort}
                role="button"
                label={label}
                accessibilityLabel={t('models.options.reasoningEffortAccessibility', { label })}
                chosen={effort === shownEffort}
                disabled={disabled}
                onPress={() => changeEffort(effort)}
                testID={testID && `${testID}.effort.${effort}`}
              />
            )
          })}
        </ContextSheetGroup>
      ) : null}
    </>
  )
}

/** Who delivers the model, how much it holds, and what it costs. */
function Facts({ model, provider, agentKind, contextWindow, pricing = null }: OptionsProps) {
  const styles = useThemedStyles(createStyles)
  const { id: modelId, supportsFastMode } = model
  // The context window comes from the props, not from the model, where it is optional.
  const metaLine = buildRowMetaLine({ provider, model: { contextWindow, supportsFastMode } })
  const price = presentPickerPrice({ pricing, provider, modelId, agentKind })
  // With nothing to tell, the container is left out too, as its top padding would leave a gap.
  if (!metaLine && !price) return null
  return (
    <View style={styles.facts}>
      {metaLine ? <Text style={styles.fact}>{metaLine}</Text> : null}
      {price ? (
        <View>
          <Text style={styles.fact}>
            {price.title}
            {price.discountLabel ? <Text style={styles.discount}>{` · ${price.discountLabel}`}</Text> : null}
          </Text>
          <Text style={styles.amounts}>{price.amountsLine}</Text>
        </View>
      ) : null}
    </View>
  )
}

interface ChoiceProps {
  /**
   * Also decides how the choice is announced: a radio reports checked, a button reports selected.
   */
  role: 'radio' | 'button'
  label: string
  /**
   * Falls back to the visible label. Efforts pass a fuller phrase, as the bare word says little
   * when read aloud.
   */
  accessibilityLabel?: string
  chosen: boolean
  disabled: boolean
  onPress: () => void
  testID?: string
}

function ChoiceRow({ role, label, accessibilityLabel = label, chosen, disabled, onPress, testID }: ChoiceProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityRole={role}
      accessibilityLabel={accessibilityLabel}
      accessibilityState={role === 'radio' ? { checked: chosen } : { selected: chosen }}
      disabled={disabled}
      onPress={onPress}
      style={styles.choice}
      testID={testID}
    >
      <Text style={styles.label}>{label}</Text>
      {chosen ? <ChosenMark /> : null}
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    facts: { paddingTop: spacing.sm, gap: spacing.sm },
    fact: { ...textStyles.footnote, color: colors.textSecondary },
    discount: { color: colors.statusDone },
    amounts: { ...textStyles.bodySmall, color: colors.textPrimary, fontVariant: ['tabular-nums'] },
    choice: { minHeight: 48, flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    label: { ...textStyles.body, flex: 1, color: colors.textPrimary },
  }) as const
