/*
 * Holds the rename form as a hook and two separate pieces, so that the text field and its buttons
 * can sit in different slots of one sheet. `useRename` owns the draft and the submit rule;
 * `RenameField` edits the draft and `RenameActions` submits or cancels it. The caller has to
 * spread the same `Rename` object into both, or the button would act on another text than the one
 * on screen.
 */
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { useSessionScreen } from '../session-screen-context'
import { useSessionMeta } from './use-session-meta'

interface Rename {
  draft: string
  setDraft: (draft: string) => void
  submit: () => void
}

/** The name as it is being written; it starts from the present one whenever the form opens. */
export function useRename({ isOpen, onDone }: { isOpen: boolean; onDone: () => void }): Rename {
  const { t } = useTranslation()
  const { session } = useSessionScreen()
  const patch = useSessionMeta()
  // The title as shown, with the translated "unnamed" text handed in as fallback. `submit`
  // compares against this and not against the raw `session.title`.
  const current = projectDraftSessionTitle(session?.title, t('session.menu.unnamedTitle'))
  const [draft, setDraft] = useState(current)
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the computer calls it meanwhile must not replace what is being written
  useEffect(() => {
    // Runs when `isOpen` turns true, which also throws away a draft left behind by an earlier
    // cancel.
    if (isOpen) setDraft(current)
  }, [isOpen])
  return {
    draft,
    setDraft,
    submit() {
      // A blank draft returns before `onDone`, so the form stays open. Otherwise the form closes
      // first and the patch runs without being awaited. With "Beds" as the present title, a draft
      // of " Beds " trims to the same name, so the form closes and nothing is sent.
      const title = draft.trim()
      if (!title) return
      onDone()
      if (title !== current) void patch({ title })
    },
  }
}

export function RenameField({ draft, setDraft }: Rename) {
  const { t } = useTranslation()
  return (
    <View style={{ paddingTop: spacing.lg }}>
      <ContextSheetTextField
        autoFocus
        accessibilityLabel={t('session.menu.renameAction')}
        value={draft}
        onChange={setDraft}
        testID="session.renameInput"
      />
    </View>
  )
}

/**
 * The button is disabled by the same trimmed test that `submit` makes, so a draft of spaces cannot
 * be pressed through.
 */
export function RenameActions({ draft, submit, onCancel }: Rename & { onCancel: () => void }) {
  const { t } = useTranslation()
  return (
    <View style={{ gap: spacing.sm }} testID="session.renameActions">
      <MainWindowActionButton
        action={{
          ...{ label: t('session.menu.renameSubmit'), accessibilityLabel: t('session.menu.confirmRename') },
          ...{ tone: 'primary', disabled: !draft.trim(), onPress: submit, testID: 'session.renameButton' },
        }}
      />
      <MainWindowActionButton
        action={{
          ...{ label: t('session.common.cancel'), accessibilityLabel: t('session.menu.cancelRename') },
          ...{ onPress: onCancel, testID: 'session.renameCancelButton' },
        }}
      />
    </View>
  )
}
