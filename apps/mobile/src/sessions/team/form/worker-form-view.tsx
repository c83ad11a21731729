/*
 * Draws the fields for a new worker and passes each edit straight into the shared state, keeping
 * nothing itself but the text of a role being typed. The form it shows is derived by
 * makeWorkerForm, so one edit can move several fields: another role may bring its own task, model
 * and permission. Models and folders are chosen elsewhere; their rows only call back to the
 * parent. RoleGroup offers buttons and free text for the same field, and whichever was used last
 * decides.
 */
import { Cpu, Folder } from 'lucide-react-native'
import { useState } from 'react'
import { ScrollView, StyleSheet, View } from 'react-native'
import { BRUME_REMOTE_WORKER_PERMISSION_MODES } from 'tamber-shared/team/remote-workers'
import { BRUME_WORKER_ROLE_MAX_LENGTH } from 'tamber-shared/team/team'
import { useTranslation } from '@/i18n/use-translation'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { permissionPresentation } from '@/models/pickers/permission-presentation'
import { useModelName } from '@/models/providers/use-model-name'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { MainWindowOptionButton } from '@/ui/buttons/choice-buttons'
import { ContextSheetChoiceRow } from '@/ui/context-sheet/context-sheet-pills'
import { ContextSheetGroup, ContextSheetRow, ContextSheetSelectRow } from '@/ui/context-sheet/context-sheet-rows'
import { TextInput } from '@/ui/text/text-input'
import { DEFAULT_BRUME_WORKER_ROLE } from '../actions/worker-fields'
import { brumeRoleDisplayName, listedBrumeRoles, resolveBrumeRoleInput } from '../roles/worker-roles'
import type { BrumeWorkerFormState } from './use-worker-form'

interface FormProps {
  state: BrumeWorkerFormState
  disabled: boolean
  onOpenModels: () => void
  /**
   * Reached only while another computer is chosen, as the folder row isn't drawn otherwise.
   */
  onOpenFolders: () => void
}

/** What the new worker is to be, to do, and may do. */
export function BrumeWorkerFormView({ state, disabled, onOpenModels, onOpenFolders }: FormProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { form, computers, change } = state
  // Choosing a computer in the select below also resets model and folder, and null and undefined
  // differ there. Another computer sets the model to null, which counts as touched: nothing is
  // filled in, and the row shows the text for the default model. Going back to the lead's computer
  // sets it to undefined, which counts as untouched, so makeWorkerForm brings back the remembered
  // or default model.
  const { agent, model, executionDeviceId, remoteDir, remoteDirMode } = form
  // Names come from the computer that runs the worker, the same one whose models the picker
  // offers.
  const nameOfModel = useModelName(executionDeviceId ?? state.deviceId)
  const icon = (Icon: typeof Cpu) => (
    <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  )
  // Unsupported computers are left out, except one that is already chosen, so that the select can
  // still show its value. With A supported and B not, choosing A lists only A; if B is the chosen
  // one, both are listed and B is disabled. When none remain, the select isn't drawn at all.
  const others = computers.filter(({ supported, deviceId }) => supported || deviceId === executionDeviceId)
  // The task field shows form.initialTask, so the text a role brings is visible at once, and the
  // first edit makes it a touched field that later answers leave alone. Of the permission modes,
  // auto is stored as it is and any other as bypassPermissions.
  return (
    <>
      <RoleGroup state={state} disabled={disabled} />
      <ContextSheetGroup label={t('session.collab.form.task')}>
        <TextInput
          multiline
          accessibilityLabel={t('session.collab.form.task')}
          placeholder={t('session.collab.form.taskPlaceholder')}
          placeholderTextColor={colors.textPlaceholder}
          editable={!disabled}
          value={form.initialTask}
          onChangeText={(initialTask) => change({ initialTask })}
          style={[styles.field, styles.task]}
          testID="collab.form.task"
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={t('session.collab.form.runtime')}>
        <ContextSheetRow
          icon={icon(Cpu)}
          label={mobileAgentLabel(agent)}
          value={model ? nameOfModel(agent, model.id) : t('session.collab.form.defaultModel')}
          trailing="chevron"
          disabled={disabled}
          onPress={onOpenModels}
          testID="collab.form.model"
        />
        {others.length > 0 ? (
          <ContextSheetSelectRow
            label={t('session.collab.form.computer')}
            value={executionDeviceId ?? ''}
            options={[
              { id: '', label: t('session.collab.form.sameComputer') },
              ...others.map(({ deviceId: id, name, supported }) => ({ id, label: name, disabled: !supported })),
            ]}
            // A model and a folder of one computer mean nothing on another.
            onChange={(id) =>
              change({
                executionDeviceId: id || null,
                remoteDirMode: 'none',
                remoteDir: '',
                model: id ? null : undefined,
                modelSelectionExplicit: false,
                agentDeviceId: undefined,
              })
            }
            disabled={disabled}
            testID="collab.form.computer"
          />
        ) : null}
        {executionDeviceId ? (
          <ContextSheetRow
            icon={icon(Folder)}
            label={t('session.collab.form.folder')}
            value={remoteDirMode === 'path' ? remoteDir : t('session.new.noFolder')}
            trailing="chevron"
            disabled={disabled}
            onPress={onOpenFolders}
            testID="collab.form.folder"
          />
        ) : null}
      </ContextSheetGroup>
      <ContextSheetGroup
        label={t('session.menu.beforeItActs')}
        footer={permissionPresentation(form.permissionMode).description}
      >
        <ContextSheetChoiceRow
          label={t('session.menu.beforeItActs')}
          options={BRUME_REMOTE_WORKER_PERMISSION_MODES.map((id) => ({ id, label: permissionPresentation(id).label }))}
          value={form.permissionMode}
          onChange={(mode) => change({ permissionMode: mode === 'auto' ? 'auto' : 'bypassPermissions' })}
          disabled={disabled}
          testID="collab.form.permission"
        />
      </ContextSheetGroup>
    </>
  )
}

function RoleGroup({ state, disabled }: Pick<FormProps, 'state' | 'disabled'>) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // `roles` has no entries until the memory has arrived; listedBrumeRoles adds the standard ones,
  // so there are buttons from the start.
  const { form, roles, chooseRole } = state
  // Kept apart from form.role because the role is resolved from the text: with the app in German,
  // prüfer becomes reviewer, and showing that in the field would change the words under the user's
  // fingers. While there is text, the current role isn't passed to listedBrumeRoles, so a
  // half-typed word doesn't turn up as a button.
  const [typed, setTyped] = useState('')
  return (
    <ContextSheetGroup label={t('session.collab.form.role')}>
      <View>
        <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={styles.roles}>
          {listedBrumeRoles(roles, typed ? undefined : form.role).map((role) => (
            <MainWindowOptionButton
              key={role}
              label={brumeRoleDisplayName(role)}
              selected={role === form.role}
              disabled={disabled}
              onPress={() => {
                setTyped('')
                // Not `change`: chooseRole goes through withWorkerRole, which also lets go of a
                // task that came with the old role and keeps one the user wrote.
                chooseRole(role)
              }}
              testID={`collab.form.role.${role}`}
            />
          ))}
        </ScrollView>
        <TextInput
          accessibilityLabel={t('session.collab.form.ownRole')}
          placeholder={t('session.collab.form.ownRole')}
          placeholderTextColor={colors.textPlaceholder}
          maxLength={BRUME_WORKER_ROLE_MAX_LENGTH}
          editable={!disabled}
          value={typed}
          onChangeText={(text) => {
            // The role follows every keystroke, so half-typed words are chosen on the way. Text
            // that resolves to nothing gives the default role, which means the form isn't left
            // without one.
            setTyped(text)
            // At once: whoever presses the button next hasn't left the field.
            chooseRole(resolveBrumeRoleInput(text) || DEFAULT_BRUME_WORKER_ROLE)
          }}
          style={styles.field}
          testID="collab.form.ownRole"
        />
      </View>
    </ContextSheetGroup>
  )
}

/**
 * Both inputs use `field`; the task input lists `task` after it, so a minHeight of 96 replaces the
 * 44. On Android a tall multiline input centres its text unless textAlignVertical says otherwise.
 * `as const` keeps values such as 'top' as literal types, which the style types ask for.
 */
const createStyles = (colors: Palette) =>
  ({
    roles: { gap: spacing.sm, paddingVertical: spacing.sm },
    field: {
      ...textStyles.bodySmall,
      minHeight: 44,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.sm,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      color: colors.textPrimary,
    },
    task: { minHeight: 96, marginTop: spacing.sm, textAlignVertical: 'top' },
  }) as const
