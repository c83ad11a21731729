/*
 * Offers what can be added to a new task besides attachments: plugins, a plan first, a team, or a
 * start without a message. The plugin row edits the composer's text, the plan row changes the
 * choices, and the other two call back to the form. Rows that cannot apply are left out rather
 * than disabled.
 */
import { ListChecks, SquarePlus } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import type { SessionDraft } from '../../composer/drafts/session-draft'
import { appendComposerPluginTrigger } from '../../composer/palettes/composer-plugins'
import { ContextSheetPlugins } from '../../composer/palettes/context-sheet-plugins'
import { TeamEntryRow } from '../../team/team-menu-row'
import type { NewSessionChoices } from './use-new-session-choices'

interface AdditionsProps {
  choices: NewSessionChoices
  draft: SessionDraft
  /**
   * The promise is dropped by the row, so a failure has to be reported by the function itself.
   */
  beginEmpty: () => Promise<void>
  /**
   * Reaches the team row as `visible`; the group itself is rendered either way.
   */
  isOpen: boolean
  onOpenTeam: () => void
}

/** Behind the plus button, below photos and files. */
export function NewSessionAdditions({ choices, draft, beginEmpty, isOpen, onOpenTeam }: AdditionsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // Two drafts meet here: `draft` is the text in the composer, `settings` the agent, folder and
  // team chosen for the task.
  const { known, planMode, setPlanMode, draft: settings } = choices
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  // Capabilities that are not known yet give undefined, and the comparison makes that false, so
  // the row stays away until support is certain. Once plan mode is on the row goes as well.
  const canPlan = known.capabilitiesOf(settings.agentKind)?.planModeSupported === true
  return (
    <>
      <ContextSheetPlugins
        onOpen={() => draft.edit(appendComposerPluginTrigger(draft.current()))}
        testID="newSession.plugins"
      />
      <ContextSheetGroup>
        {canPlan && !planMode ? (
          <ContextSheetRow
            icon={<ListChecks {...icon} />}
            label={t('session.new.planFirst')}
            detail={t('session.new.planFirstHint')}
            detailLines={2}
            dismissBeforePress
            onPress={() => setPlanMode(true)}
            testID="newSession.planFirst"
          />
        ) : null}
        {settings.team || !choices.device ? null : (
          <TeamEntryRow
            visible={isOpen}
            transport={choices.transport}
            session={{ workspaceKind: settings.workspaceKind, workingDir: settings.workingDir }}
            agent={settings.agentKind}
            label={t('session.collab.beginWithTeam')}
            onPress={onOpenTeam}
            testID="newSession.team"
          />
        )}
        <ContextSheetRow
          icon={<SquarePlus {...icon} />}
          label={t('session.new.beginEmpty')}
          detail={t('session.new.beginEmptyHint')}
          dismissBeforePress
          onPress={() => void beginEmpty()}
          testID="newSession.beginEmpty"
        />
      </ContextSheetGroup>
    </>
  )
}
