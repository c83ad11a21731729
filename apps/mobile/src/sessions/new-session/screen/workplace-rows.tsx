/*
 * Draws the card on which the user sets computer, folder and worktree, and the sheets opened from
 * it. The values shown come from the choices and worktree passed in; the only state held here is
 * which sheet is open, so at most one is visible. A pick closes its sheet and then goes to choose,
 * for this form, and to remember, for the preferences. A branch goes to the worktree choice
 * instead.
 */
import { FolderClosed, GitBranch, Laptop, type LucideIcon, MessagesSquare } from 'lucide-react-native'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { workspacePathsEqual } from '../runtime/workspace-paths'
import type { WorktreeChoice } from '../worktrees/use-worktree-choice'
import { worktreeEligibilityCaptionKey } from '../worktrees/worktree-rules'
import { BranchSheet, ComputerSheet } from './choice-sheets'
import { FolderSheet } from './folder-sheet'
import type { NewSessionChoices } from './use-new-session-choices'

interface RowsProps {
  choices: NewSessionChoices
  worktree: WorktreeChoice
  disabled: boolean
  /**
   * Called with null to take away a notice that is showing, as soon as the computer or folder
   * sheet is opened.
   */
  onNotice: (text: string | null) => void
}

/** Where the task will work: the computer, the folder, and a worktree of its own. */
export function WorkplaceRows({ choices, worktree, disabled, onNotice }: RowsProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { device, computers, recent, draft, choose, remember, settleComputer } = choices
  const [sheet, setSheet] = useState<'computer' | 'folder' | 'branch' | null>(null)
  const icon = (Icon: LucideIcon) => (
    <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
  )
  const isProject = draft.workspaceKind === 'project'
  // A recent folder goes by its title, any other by the last part of its path. Should that be
  // empty too, the row falls back to the whole path.
  const folder =
    recent.find(({ workingDir }) => workspacePathsEqual(workingDir, draft.workingDir))?.title ??
    basenameRemotePath(draft.workingDir)
  // Stays undefined while the computers are not known or the chosen one is not among them; the row
  // then has no value to show.
  const status = computers?.find(({ deviceId }) => deviceId === device?.deviceId)?.statusLabel
  const caption = worktreeEligibilityCaptionKey(worktree.eligibility)
  const close = () => setSheet(null)
  // Returns the handler instead of running it, so open('folder') can be passed straight to
  // onPress.
  const open = (next: typeof sheet) => () => {
    onNotice(null)
    setSheet(next)
  }

  // With null the task becomes a dialogue without a folder. Choosing '/garden' on 'desk' gives the
  // kind 'project' and remembers '/garden' under 'desk'; choosing null remembers the kind alone.
  const chooseFolder = (workingDir: string | null) => {
    close()
    // The path means something only on the computer it was picked from, so a computer that was
    // just proposed is fixed along with it. Both calls update the state from its previous value,
    // so neither undoes the other.
    settleComputer()
    const workspaceKind = workingDir === null ? 'dialogue' : 'project'
    choose({ workspace: { workspaceKind, workingDir: workingDir ?? '' } })
    const place = device && workingDir ? { workingDirForDevice: { deviceId: device.deviceId, workingDir } } : {}
    remember({ workspaceKind, ...place })
  }
  return (
    <View style={styles.card}>
      <ContextSheetRow
        icon={icon(Laptop)}
        label={device?.name ?? t('session.new.chooseComputer')}
        value={status}
        trailing="chevron"
        disabled={disabled}
        onPress={open('computer')}
        testID="newSession.computer"
      />
      <View style={styles.separator} />
      <ContextSheetRow
        icon={icon(isProject ? FolderClosed : MessagesSquare)}
        label={isProject ? folder || draft.workingDir : t('session.new.noFolder')}
        trailing="chevron"
        disabled={disabled || !device}
        onPress={open('folder')}
        testID="newSession.folder"
      />
      {worktree.isOffered ? (
        <>
          <View style={styles.separator} />
          <ContextSheetRow
            icon={icon(GitBranch)}
            label={t('session.new.worktree')}
            detail={caption ? t(caption) : t('session.new.worktreeHint')}
            detailLines={3}
            disabled={disabled}
            trailing={
              <NativeSwitch
                accessibilityLabel={t('session.new.worktree')}
                value={worktree.isOn}
                onValueChange={worktree.toggle}
                disabled={disabled}
                testID="newSession.worktree"
              />
            }
          />
          {worktree.plan ? (
            <ContextSheetRow
              icon={<View style={{ width: iconSize.lg }} />}
              label={t('session.new.fromBranch', { branch: worktree.plan.sourceBranch })}
              trailing="chevron"
              busy={worktree.isSavingBranch}
              disabled={disabled}
              onPress={() => {
                // The sheet opens without waiting for the branches; they, or an error, reach it
                // through worktree on a later render.
                worktree.loadBranches()
                setSheet('branch')
              }}
              testID="newSession.branch"
            />
          ) : null}
        </>
      ) : null}
      <ComputerSheet
        visible={sheet === 'computer'}
        computers={computers}
        chosenId={device?.deviceId}
        onClose={close}
        onChoose={(chosen) => {
          // Picking the computer that is already in use keeps the folder. Going from 'desk' to
          // 'attic' clears it, and the workspace is derived afresh for 'attic'.
          close()
          // A folder of one computer is nothing to another.
          choose({ device: chosen, ...(chosen.deviceId !== device?.deviceId && { workspace: undefined }) })
          remember({ device: chosen })
        }}
      />
      <FolderSheet
        visible={sheet === 'folder'}
        {...{ deviceId: device?.deviceId ?? '', recent }}
        chosen={isProject ? draft.workingDir : null}
        onClose={close}
        onChoose={chooseFolder}
      />
      <BranchSheet
        visible={sheet === 'branch'}
        branches={worktree.branches}
        error={worktree.branchesError}
        onRetry={worktree.loadBranches}
        chosen={worktree.plan?.sourceBranch}
        onClose={close}
        onChoose={(branch) => {
          // No settleComputer or remember here: the branch is handed to the worktree choice and to
          // nothing else.
          close()
          worktree.chooseBranch(branch)
        }}
      />
    </View>
  )
}

/**
 * The separator is indented by the icon's width plus a gap, so that it begins under the labels and
 * not under the icons. The const assertion keeps style values as literal types.
 */
const createStyles = (colors: Palette) =>
  ({
    card: {
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    separator: {
      height: StyleSheet.hairlineWidth,
      marginLeft: iconSize.lg + spacing.md,
      backgroundColor: colors.border,
    },
  }) as const
