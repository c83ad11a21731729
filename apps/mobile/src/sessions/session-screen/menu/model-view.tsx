import { Check } from 'lucide-react-native'
import { agentKindForSession } from 'tamber-shared/agent-kind'
import { agentLabel } from '@/home/data/tasks/session-labels'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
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
  const { colors } = useTheme()
  const { session, busy, errorLine } = useSessionScreen()
  const isBusy = useStore(busy)
  const failure = useStore(errorLine)
  const { active, agent, agents, effort, intent, models } = choice
  const isOther = agent !== agentKindForSession(session?.agentKind)
  const isChosen = intent?.targetAgentKind === agent
  const hint = t(isChosen ? 'session.menu.nextMessageGoesTo' : 'models.picker.agentSwitchHint', {
    agent: agentLabel(agent),
  })
  return (
    <>
      {failure ? <ContextSheetError text={failure} /> : null}
      {agents.length > 1 ? (
        <ContextSheetGroup label={t('session.info.agent')} footer={isOther ? hint : undefined}>
          <ContextSheetChoiceRow
            label={t('session.info.agent')}
            options={agents.map((id) => ({ id, label: agentLabel(id) }))}
            value={agent}
            onChange={(id) => void choice.browse(agentKindForSession(id))}
            disabled={isBusy}
            testID="session.agent"
          />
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
      <ContextSheetGroup label={t('session.info.model')}>
        {models.map((model) => (
          <ContextSheetRow
            key={model.id}
            label={model.label}
            detail={model.description}
            disabled={isBusy}
            trailing={
              model.id === active?.id ? (
                <Check size={iconSize.lg} strokeWidth={iconStroke.medium} color={colors.cta} />
              ) : null
            }
            onPress={() => void choice.selectModel(model)}
            testID={`session.model.${model.id}`}
          />
        ))}
      </ContextSheetGroup>
      {models.length === 0 ? (
        <ContextSheetNote
          text={choice.error ?? t('session.screen.readingCapabilities', { agent: agentLabel(agent) })}
        />
      ) : null}
    </>
  )
}
