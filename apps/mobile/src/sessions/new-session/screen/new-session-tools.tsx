/*
 * Shows the model, plan mode, team and permission mode of the new task as pills and chips, with
 * the sheets behind them. Which sheet is open is decided by the caller through `sheet` and
 * `onSheet`; the pills only ask for a change. Both sheets write to the same choices: `choose`
 * alters this draft, `remember` keeps the pick as a preference, and the pills show the result on
 * the next render.
 */
import { Users } from 'lucide-react-native'
import { AGENT_KINDS } from 'tamber-shared/agent-kind'
import type { PermissionMode } from 'tamber-shared/channels'
import { useTranslation } from '@/i18n/use-translation'
import { draftModelMemoryFor } from '@/models/choices/draft-model-memory'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'
import { MobilePermissionPickerList } from '@/models/pickers/permission-picker-list'
import { permissionPresentation } from '@/models/pickers/permission-presentation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetDismissContext } from '@/ui/context-sheet/dismiss-context'
import { PlanModeChip } from '../../composer/controls/plan-mode-chip'
import { ComposerRuntimePill } from '../../session-screen/settings/composer-runtime-pills'
import { FALLBACK_PERMISSION_MODES } from '../../session-screen/settings/permission-mode'
import { confirmFullAccess } from '../../session-screen/settings/use-permission-mode'
import { keepHostRuntime } from '../runtime/host-defaults'
import { ModelPill } from './model-pill'
import type { NewSessionChoices } from './use-new-session-choices'

/**
 * One value for both sheets, with null for neither, so they cannot be open at the same time.
 */
export type ToolSheet = 'model' | 'permission'

interface ToolsProps {
  choices: NewSessionChoices
  disabled: boolean
  sheet: ToolSheet | null
  onSheet: (sheet: ToolSheet | null) => void
  onOpenTeam: () => void
}

/** With which model the task begins, and how freely. */
export function NewSessionTools({ choices, disabled, sheet, onSheet, onOpenTeam }: ToolsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // Both chips are exits as well: the plan chip turns the mode off, the team chip sets the team to
  // null. Pressing the team chip itself opens the team form again.
  const { draft, planMode, setPlanMode } = choices
  const { icon, label } = permissionPresentation(draft.permissionMode)
  const close = () => onSheet(null)
  return (
    <>
      <ModelPill choices={choices} disabled={disabled} onPress={() => onSheet('model')} />
      {planMode ? (
        <PlanModeChip disabled={disabled} onExit={() => setPlanMode(false)} testID="newSession.planMode" />
      ) : null}
      {draft.team ? (
        <PlanModeChip
          disabled={disabled}
          icon={<Users size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textPrimary} />}
          label={t('session.collab.draftChip')}
          exitAccessibilityLabel={t('session.collab.draftRemove')}
          onPress={onOpenTeam}
          onExit={() => choices.choose({ team: null })}
          testID="newSession.teamChip"
        />
      ) : null}
      <ComposerRuntimePill
        label={label}
        accessibilityLabel={t('models.picker.permissionModeAccessibility', { mode: label })}
        icon={icon}
        tone={draft.permissionMode}
        disabled={disabled}
        onPress={() => onSheet('permission')}
        testID="newSession.permissionPill"
      />
      <ModelSheet visible={sheet === 'model'} choices={choices} onClose={close} />
      <PermissionSheet visible={sheet === 'permission'} choices={choices} onClose={close} />
    </>
  )
}

interface SheetProps {
  visible: boolean
  choices: NewSessionChoices
  onClose: () => void
}

function ModelSheet({ visible, choices, onClose }: SheetProps) {
  const { device, draft, transport, choose, remember } = choices
  const deviceId = device?.deviceId ?? ''
  // A missing `agentDeviceId` becomes null, meaning that the agent runs on the task's own
  // computer. Without a model id the picker gets no selection at all, rather than one with an
  // empty model.
  const { model: modelId, agentKind, providerId, effort, fastMode, agentDeviceId = null } = draft
  return (
    <ModelPickerSheet
      {...{ visible, onClose, deviceId }}
      agents={AGENT_KINDS}
      selection={modelId ? { agentKind, modelId, providerId, effort, fastMode, agentDeviceId } : null}
      modelMemory={draftModelMemoryFor(deviceId)}
      otherComputers
      onSelect={async ({ agent, modelId: model, providerId: source, effort: chosenEffort, fast }, target) => {
        // The picker's names differ from those of the draft: `agent` becomes `agentKind`, `fast`
        // becomes `fastMode`.
        const runtime = { agentKind: agent, model, providerId: source, effort: chosenEffort, fastMode: fast }
        // `target` is another computer that is to run the agent. With target `desk` the runtime
        // gains `agentDeviceId: 'desk'`; without one the spread adds nothing and the key is
        // absent.
        choose({ runtime: { ...runtime, ...(target && { agentDeviceId: target.deviceId }) } })
        // Null is remembered on purpose for a local pick, so that it takes the place of another
        // computer picked earlier.
        const pick = target ? { ...runtime, deviceId: target.deviceId } : null
        // The outer `deviceId` is the computer the task belongs to, while the one inside `pick` is
        // where the agent runs. Mixing them up would file the preference under the wrong computer.
        remember({ agentKind: agent, remoteAgentForDevice: { deviceId, agentKind: agent, pick } })
        // Only a local runtime is kept for the host. The call is not awaited, so the picker gets
        // its answer without waiting for the computer.
        if (!target) void keepHostRuntime(deviceId, transport, runtime)
        return true
      }}
      testID="newSession.modelSheet"
    />
  )
}

function PermissionSheet({ visible, choices, onClose }: SheetProps) {
  const { t } = useTranslation()
  const { draft, known, preferences, choose, remember, noteFullAccess } = choices
  const { agentKind, permissionMode } = draft
  // Unknown capabilities and an empty list are treated alike: the fallback modes are offered, with
  // their ids as labels, so the sheet is never blank.
  const offered = known.capabilitiesOf(agentKind)?.permissionModes ?? []
  const options = offered.length > 0 ? offered : FALLBACK_PERMISSION_MODES.map((id) => ({ id, label: id }))
  // Started through `closeThen` and not directly by the press, so the question about full access
  // is tied to the closing of the sheet.
  const select = async (mode: string) => {
    // Full access is asked about only until it has been confirmed once. While the preferences are
    // not there yet it counts as unconfirmed, so the question is asked.
    if (mode === 'bypassPermissions' && !preferences?.hasConfirmedFullAccess) {
      // Declining leaves before `choose` and `remember`, so both the draft and the stored
      // preference keep the former mode.
      if (!(await confirmFullAccess(t))) return
      noteFullAccess()
    }
    choose({ permissionMode: mode as PermissionMode })
    // Stored with the agent kind, so a mode chosen for one agent does not become that of another.
    remember({ permissionModeForAgent: { agentKind, mode } })
  }
  return (
    <ContextSheet
      visible={visible}
      title={t('models.picker.permissionTitle')}
      onClose={onClose}
      testID="newSession.permissionSheet"
    >
      <ContextSheetDismissContext.Consumer>
        {(closeThen) => (
          <MobilePermissionPickerList
            options={options}
            activeMode={permissionMode}
            onSelect={(mode) => closeThen(() => void select(mode))}
            testID="newSession.permissionSheet.option"
          />
        )}
      </ContextSheetDismissContext.Consumer>
    </ContextSheet>
  )
}
