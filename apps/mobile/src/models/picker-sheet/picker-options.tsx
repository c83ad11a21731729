/*
 * Shows the agent, effort and speed of one configuration, with the groups for favorites and for
 * going back to the recommendation. It keeps no state: what is shown is derived from `source` and
 * `config`, and each edit is reported as a whole new configuration. The groups depend on which
 * callbacks are present, and while a favorite is edited, save and cancel take the place of both
 * the favorite and the reset group.
 */
import { getModel } from 'model-providers/provider-registry'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ModelPricing } from '@/device-link/provider/device-model-meta'
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheetChoiceRow } from '@/ui/context-sheet/context-sheet-pills'
import { ContextSheetError, ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { mobileAgentLabel } from '../agents/agent-names'
import { ModelOptionsSheetView } from '../pickers/model-options-view'
import { type MobileModelConfig, withAgent } from '../unified/model-config'
import type { RowSource } from '../unified/rows'

interface OptionsProps {
  source: RowSource
  /**
   * Its `modelId` is the one its agent uses, so agent and model id belong together and must change
   * together.
   */
  config: MobileModelConfig
  agents: readonly AgentKind[]
  /**
   * Asked about the agent as such; the capability of the model has to agree before fast mode can
   * be changed.
   */
  fastCapable: (agent: AgentKind) => boolean
  /**
   * Null for models of other computers.
   */
  pricing: ModelPricing | null
  busy: boolean
  error: string | null
  /**
   * Takes the place of the hint below the favorite row, so it is not seen while a favorite is
   * edited or where favorites can't be kept.
   */
  notice: string | null
  /** It says exactly what a favorite says. */
  isSaved: boolean
  /** Null where favorites can't be kept. */
  onToggleFavorite: (() => void) | null
  /** A saved favorite can be changed by itself; while it is, nothing else is touched. */
  editing: { onStart?: () => void; isOn: boolean; onSave: () => void; onCancel: () => void } | null
  /**
   * Null hides the group, as when the model already runs the way it comes.
   */
  onReset: (() => void) | null
  /**
   * Gets the complete configuration and not just the changed field, so it can be applied or stored
   * as it is.
   */
  onChange: (config: MobileModelConfig) => void
  testID: string
}

/** How a model runs: by which agent, how hard it thinks, how fast. */
export function PickerOptions(props: OptionsProps) {
  const { source, config, busy, editing, testID, onChange } = props
  const { catalog, entry } = source
  const { t } = useTranslation()
  // Null when the catalog doesn't list the provider. The model is then not looked up, and its
  // efforts go without display names of their own.
  const provider = catalog.providers.find(({ id }) => id === entry.providerId) ?? null
  const model = provider && getModel(provider, config.modelId, config.agent)
  // Undefined when the entry says nothing about this agent. The view then gets no efforts, a
  // context window of 0 and no fast mode.
  const capability = entry.capabilities[config.agent]
  // Agents that can run the model and are also offered by the sheet, in the order of the entry.
  // With the candidates `codex` and `pi` and only `pi` offered, one is left and the choice of
  // agent is not drawn.
  const agents = entry.candidates.filter((agent) => props.agents.includes(agent))
  const { effort, fast } = config
  // Goes through `withAgent` instead of replacing `agent` alone, because the model id and the
  // possible efforts can differ between agents: the same model may be `grok-4` for one and
  // `xai/grok-4` for another. The present effort and speed are handed over as the starting point.
  const changeAgent = (agent: string) =>
    onChange(withAgent(entry, agent as AgentKind, { effort, fast, fastCapable: props.fastCapable }))
  return (
    <>
      {props.error ? <ContextSheetError text={props.error} /> : null}
      {agents.length > 1 ? (
        <ContextSheetGroup label={t('models.unified.harness')}>
          <ContextSheetChoiceRow
            label={t('models.unified.harness')}
            options={agents.map((id) => ({ id, label: mobileAgentLabel(id) }))}
            value={config.agent}
            onChange={changeAgent}
            disabled={busy}
            testID={`${testID}.agent`}
          />
        </ContextSheetGroup>
      ) : null}
      <ModelOptionsSheetView
        model={{
          ...{ id: config.modelId, displayName: entry.displayName, efforts: capability?.efforts ?? [] },
          ...(model?.effortDisplayNames ? { effortDisplayNames: model.effortDisplayNames } : {}),
          supportsFastMode: capability?.supportsFastMode === true,
          supportsUltrafastMode: capability?.supportsUltrafastMode === true,
        }}
        provider={provider}
        providerId={entry.providerId}
        contextWindow={capability?.contextWindow ?? 0}
        selected
        selectedEffort={effort}
        selectedFastMode={fast}
        onChangeSelectedEffort={(next) => onChange({ ...config, effort: next })}
        onChangeSelectedFastMode={(next) => onChange({ ...config, fast: next })}
        agentKind={config.agent}
        capabilities={null}
        fastEditable={capability?.supportsFastMode === true && props.fastCapable(config.agent)}
        pricing={props.pricing}
        disabled={busy}
        testID={testID}
      />
      {editing?.isOn ? (
        <ContextSheetGroup footer={t('models.unified.editFavoriteHint')}>
          <ContextSheetRow label={t('models.unified.saveFavorite')} onPress={editing.onSave} disabled={busy} />
          <ContextSheetRow label={t('models.unified.cancelEdit')} onPress={editing.onCancel} disabled={busy} />
        </ContextSheetGroup>
      ) : (
        <>
          {props.onToggleFavorite ? (
            <ContextSheetGroup
              footer={props.notice ?? t(`models.unified.${props.isSaved ? 'removeFavoriteHint' : 'saveFavoriteHint'}`)}
              footerTestID={`${testID}.notice`}
            >
              <ContextSheetRow
                label={t(`models.unified.${props.isSaved ? 'savedConfiguration' : 'favoriteConfiguration'}`)}
                onPress={props.onToggleFavorite}
                disabled={busy}
                testID={`${testID}.favorite`}
              />
              {editing?.onStart ? (
                <ContextSheetRow label={t('models.unified.editFavorite')} onPress={editing.onStart} disabled={busy} />
              ) : null}
            </ContextSheetGroup>
          ) : null}
          {props.onReset ? (
            <ContextSheetGroup footer={t('models.unified.resetScopeHint')}>
              <ContextSheetRow
                label={t('models.unified.restoreRecommended')}
                onPress={props.onReset}
                disabled={busy}
                testID={`${testID}.reset`}
              />
            </ContextSheetGroup>
          ) : null}
        </>
      )}
    </>
  )
}
