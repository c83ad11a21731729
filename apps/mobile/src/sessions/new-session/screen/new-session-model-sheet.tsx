/*
 * Lets the user switch the agent and pick one of its models in a sheet. The sections are built
 * from the known providers for the agent in the draft, so a switch of agent changes the draft
 * first and the list follows from it. A picked model is written to the draft as a whole runtime,
 * and the sheet closes.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import { useTranslation } from '@/i18n/use-translation'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { MobileAgentSwitcher } from '@/models/pickers/agent-switcher'
import { MobileModelPickerList } from '@/models/pickers/model-picker-list'
import { buildMobileModelSections, flattenProviderSections } from '@/models/providers/model-sections'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup } from '@/ui/context-sheet/context-sheet-rows'
import { effortFor } from '../runtime/choose-runtime'
import type { NewSessionChoices } from './use-new-session-choices'

interface SheetProps {
  visible: boolean
  agents: readonly AgentKind[]
  choices: NewSessionChoices
  onClose: () => void
}

export function NewSessionModelSheet({ visible, choices, onClose }: SheetProps) {
  const { t } = useTranslation()
  const { known, draft, choose, remember } = choices
  const { agentKind, model, providerId } = draft
  const { sections, activeSourceId } = buildMobileModelSections({
    ...{ providers: known.providers, agentKind, visibilityOverrides: known.visibilityOverrides },
    ...{ selectedModelId: model, selectedProviderId: providerId },
  })
  // Serves both lists: a provider row passes its provider id as `source`, a flat option has none
  // and passes null.
  const pick = (chosen: { id: string; efforts: string[]; defaultEffort?: string | null }, source: string | null) => {
    // The effort of the draft is only a wish here; the one that is kept is worked out against the
    // chosen model.
    const effort = effortFor(chosen, draft.effort)
    // Agent, model, provider and effort go in together, so no part of the former runtime is left
    // beside the new model. Fast mode starts switched off.
    choose({ runtime: { agentKind, model: chosen.id, providerId: source, effort, fastMode: false } })
    remember({ agentKind })
    onClose()
  }
  return (
    <ContextSheet
      visible={visible}
      title={t('session.new.chooseModel')}
      onClose={onClose}
      testID="newSession.modelSheet"
    >
      <ContextSheetGroup label={t('session.info.agent')}>
        <MobileAgentSwitcher
          value={agentKind}
          onChange={async (next) => {
            // The old runtime names the former agent and its model, so it is passed as undefined
            // with the new kind. The sheet stays open for a model to be picked.
            choose({ agentKind: next, runtime: undefined })
            remember({ agentKind: next })
          }}
        />
      </ContextSheetGroup>
      <MobileModelPickerList
        providerRows={flattenProviderSections(sections)}
        flatOptions={known.capabilitiesOf(agentKind)?.availableModels ?? []}
        activeModelId={model}
        activeSourceId={activeSourceId}
        loading={known.catalogue === 'loading'}
        loadingHint={t('session.screen.readingCapabilities', { agent: mobileAgentLabel(agentKind) })}
        onSelectProviderRow={(row) => pick(row.model, row.provider.id)}
        onSelectFlatModel={(option) => pick(option, null)}
        testID="newSession.model"
      />
    </ContextSheet>
  )
}
