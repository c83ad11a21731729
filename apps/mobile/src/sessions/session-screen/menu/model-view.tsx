/*
 * Lays out the controls for picking an agent, an effort, fast mode and a model from the
 * `ModelChoice` it is handed. It keeps no state of its own: what is shown comes from `choice` and
 * from the session screen's `busy` and `errorLine` stores, and a tap goes back out through
 * `browse`, `selectEffort`, `selectFastMode` or `selectModel`. While the session is busy, those
 * four controls are disabled but stay visible.
 */
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { MobileAgentSwitcher } from '@/models/pickers/agent-switcher'
import { MobileModelPickerList } from '@/models/pickers/model-picker-list'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetChoiceRow } from '@/ui/context-sheet/context-sheet-pills'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { useSessionScreen } from '../session-screen-context'
import { effortLabel } from '../settings/effort-label'
import type { ModelChoice } from '../settings/use-model-choice'

/** The models of the session's agent, and how hard the chosen one thinks. */
export function ModelView({ choice }: { choice: ModelChoice }) {
  const { t } = useTranslation()
  const { place, session, busy, errorLine } = useSessionScreen()
  const isBusy = useStore(busy)
  const failure = useStore(errorLine)
  const { active, agent, agents, effort, intent, groups } = choice
  // The agent being looked at can differ from the one the session runs on, because the switcher
  // calls `browse`. The footer hint appears in that case alone.
  const isOther = agent !== agentKindForSession(session?.agentKind)
  // Picks between two hints. With the session on agent A and B in the switcher, an intent that
  // targets B gives the "next message goes to" text; with no intent, or one for another agent, the
  // general switching hint is used.
  const isChosen = intent?.targetAgentKind === agent
  const hint = t(isChosen ? 'session.menu.nextMessageGoesTo' : 'models.picker.agentSwitchHint', {
    agent: mobileAgentLabel(agent),
  })
  // Sections drop out when they offer no choice: a single agent hides the switcher, and a missing
  // `active` model or an empty `efforts` list hides the effort row. The fast mode switch tests
  // `!== false`, so an unset value shows as on. The model list is rendered even with no groups,
  // and the note below it then gives the error or says that capabilities are still being read.
  return (
    <>
      {failure ? <ContextSheetError text={failure} /> : null}
      {agents.length > 1 ? (
        <ContextSheetGroup label={t('session.info.agent')} footer={isOther ? hint : undefined}>
          <MobileAgentSwitcher value={agent} onChange={choice.browse} disabled={isBusy} />
        </ContextSheetGroup>
      ) : null}
      {active && active.efforts.length > 0 ? (
        <ContextSheetGroup label={t('session.info.effort')}>
          <ContextSheetChoiceRow
            label={t('session.info.effort')}
            options={active.efforts.map((id) => ({ id, label: effortLabel(t, id, active) }))}
            value={effort}
            onChange={(next) => void choice.selectEffort(next)}
            disabled={isBusy}
            testID="session.effort"
          />
        </ContextSheetGroup>
      ) : null}
      {choice.offersFastMode ? (
        <ContextSheetGroup>
          <ContextSheetRow
            label={t('session.menu.fastMode')}
            trailing={
              <NativeSwitch
                accessibilityLabel={t('session.menu.fastMode')}
                value={choice.fastMode !== false}
                onValueChange={(on) => void choice.selectFastMode(on)}
                disabled={isBusy}
                testID="session.fastMode"
              />
            }
          />
        </ContextSheetGroup>
      ) : null}
      <MobileModelPickerList
        deviceId={place.deviceId}
        agentKind={agent}
        groups={groups}
        activeModelId={active?.id}
        activeSourceId={choice.activeSourceId}
        disabled={isBusy}
        onSelect={(model, provider) => void choice.selectModel(model, provider?.id ?? null)}
        testID="session.model"
      />
      {groups.length === 0 ? (
        <ContextSheetNote
          text={choice.error ?? t('session.screen.readingCapabilities', { agent: mobileAgentLabel(agent) })}
        />
      ) : null}
    </>
  )
}
