/*
 * Draws a picker that lists the models of one agent at a time, or the options of one of them on a
 * second page of the same sheet. Agent, page and search text are local state, and the capabilities
 * read for the shown agent supply the models. Both pages end in `choose`, which passes the choice
 * to `onSelect` together with the shown agent and a null provider. The current selection counts as
 * in force only while the agent it belongs to is shown.
 */
import { useEffect, useState } from 'react'
import type { FastMode } from 'tamber-shared/channels'
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetError, ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { mobileAgentLabel } from '../agents/agent-names'
import { useAgentCapabilities } from '../catalog/use-agent-capabilities'
import { MobileAgentSwitcher } from '../pickers/agent-switcher'
import { ModelOptionsSheetView } from '../pickers/model-options-view'
import { MobileModelPickerList } from '../pickers/model-picker-list'
import {
  filterFlatModelOptions,
  findOptionsTarget,
  type ModelPickerPage,
  modelPickerSheetTitle,
  settleModelPickerSheetBack,
} from '../pickers/picker-pages'
import { reconcileEffortForModel } from '../providers/model-sections'
import type { ModelPickerProps } from './picker-props'
import { ModelSearchField } from './picker-search'

/**
 * Kept outside the component, so that setting it again while the list is showing passes the same
 * object and changes no state.
 */
const MODELS: ModelPickerPage = { kind: 'models' }
/** A list that is read at one glance needs no search. */
const SHORT_LIST = 8

/** For computers that don't tell who delivers their models: those that each agent lists itself. */
export function LegacyModelPickerSheet(props: ModelPickerProps) {
  const { visible, deviceId, agents, selection, disabled, error, onClose, onSelect, testID = 'models' } = props
  const { t } = useTranslation()
  // The agent of the selection wins, then the first one offered. The last fallback covers an empty
  // `agents`, so the capabilities are never asked for without an agent.
  const own = selection?.agentKind ?? agents[0] ?? 'claude-code'
  const [agent, setAgent] = useState(own)
  const [page, setPage] = useState(MODELS)
  const [query, setQuery] = useState('')
  // Starts afresh at each opening, not at closing, so the contents don't jump while the sheet goes
  // away. It also runs when `own` changes in an open sheet, which leads back to the list and
  // empties the search.
  useEffect(() => {
    if (!visible) return
    setAgent(own)
    setPage(MODELS)
    setQuery('')
  }, [visible, own])
  const { capabilities, loading, error: readError } = useAgentCapabilities(deviceId, agent)
  const options = capabilities?.availableModels ?? []
  // With a selection for `codex` and the switcher on `pi` this is null: no model is marked, the
  // effort is '' and fast mode is off, even if both agents list the same model id.
  const inForce = agent === own ? selection : null
  const live = { selectedEffort: inForce?.effort ?? '', selectedFastMode: inForce?.fastMode ?? (false as FastMode) }
  // The agent and the model must both allow fast mode. An id that is not among the options gives
  // false.
  const hasFastMode = (modelId: string) =>
    capabilities?.hasFastMode === true && options.some(({ id, supportsFastMode }) => id === modelId && supportsFastMode)

  const choose = async (modelId: string, effort: string, fast: FastMode) => {
    // The sheet closes only when the choice was taken and the model is a new one. A changed effort
    // or speed of the model in force leaves it open for more changes; with another agent shown
    // nothing is in force, so any accepted choice closes it.
    const isTaken = await onSelect({ modelId, effort, fast, providerId: null, agent })
    if (isTaken && modelId !== inForce?.modelId) onClose()
  }
  const goBack = () => {
    const { next, close } = settleModelPickerSheetBack(page)
    if (close) onClose()
    else setPage(next)
  }
  // Without a target the list is drawn. The empty array stands where providers would go, as this
  // sheet knows models by agent only.
  const target = findOptionsTarget(page, [], options)
  return (
    <ContextSheet
      visible={visible}
      title={modelPickerSheetTitle(page, [], options)}
      onClose={onClose}
      onBack={page.kind === 'models' ? undefined : goBack}
      testID={testID}
    >
      {error ? <ContextSheetError text={error} /> : null}
      {target ? (
        <ModelOptionsSheetView
          {...target}
          {...live}
          providerId={null}
          selected={target.model.id === inForce?.modelId}
          onChangeSelectedEffort={(effort) => void choose(target.model.id, effort, live.selectedFastMode)}
          onChangeSelectedFastMode={(fast) => void choose(target.model.id, live.selectedEffort, fast)}
          agentKind={agent}
          capabilities={capabilities}
          fastEditable={hasFastMode(target.model.id)}
          disabled={disabled}
          testID={`${testID}.options`}
        />
      ) : (
        <>
          {options.length > SHORT_LIST ? (
            <ModelSearchField query={query} onChangeQuery={setQuery} testID={testID} />
          ) : null}
          {agents.length > 1 ? (
            <ContextSheetGroup
              label={t('session.info.agent')}
              footer={
                agent === own ? undefined : t('models.picker.agentSwitchHint', { agent: mobileAgentLabel(agent) })
              }
            >
              <MobileAgentSwitcher value={agent} onChange={async (next) => setAgent(next)} disabled={disabled} />
            </ContextSheetGroup>
          ) : null}
          <MobileModelPickerList
            {...live}
            providerRows={[]}
            flatOptions={filterFlatModelOptions(options, query)}
            activeModelId={inForce?.modelId}
            agentKind={agent}
            capabilities={capabilities}
            loading={loading}
            disabled={disabled}
            emptyHint={readError ?? (query ? t('models.picker.noResults') : undefined)}
            loadingHint={t('session.screen.readingCapabilities', { agent: mobileAgentLabel(agent) })}
            onOpenOptions={(model) => setPage({ kind: 'options', ...model })}
            onSelectFlatModel={(model) => {
              // Read from `selection` and not from `inForce`, so effort and speed carry over to a
              // model of another agent. The effort is fitted to the new model, and fast mode
              // becomes false where that model lacks it.
              const { effort = '', fastMode = false } = selection ?? {}
              void choose(model.id, reconcileEffortForModel(model, effort), hasFastMode(model.id) && fastMode)
            }}
            testID={`${testID}.model`}
          />
        </>
      )}
    </ContextSheet>
  )
}
