/*
 * Renders one panel's form from the profile store. Input goes through the profile object into the
 * draft, and the fields show that draft, or the panel's own values while there is none. When a
 * newer page conflicts with the draft, the clashing texts are offered above the form. The dismiss
 * row submits the same panel with its dismiss action in place of the form's action.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { resolveRemoteText } from '@/resources/remote-text'
import { spacing } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { CompanionFormWithModels } from '../models/companion-form-with-models'
import { BothTexts } from './both-texts'
import type { CompanionProfile } from './companion-profile'
import { clashingTexts } from './field-texts'
import { type CompanionProfilePanel, panelOf } from './profile-data'

/** What these say is needed to fill in their form. */
const EXPLAINED = ['capability', 'follow-up', 'project', 'automation', 'delete']

interface PanelProps {
  profile: CompanionProfile
  panel: CompanionProfilePanel
  deviceId: string
  online: boolean
}

/** A form of the computer, with what the user writes in it. */
export function PanelForm({ profile, panel, deviceId, online }: PanelProps) {
  const { t, language } = useTranslation()
  const { draft, conflict, isBusy } = useStore(profile.state)
  const { action, dismissAction, text } = panel
  // Stays below the hooks, since React needs them to run in the same order on every render.
  if (!action) return null
  // Undefined without a conflict, and also when the newer page no longer has this panel. In that
  // second case no texts are compared and keeping one's own isn't offered, because there is no
  // newer action left to send it to.
  const newer = panelOf(conflict, panel.id)
  const disabled = isBusy || !online || action.disabled
  return (
    <>
      {EXPLAINED.includes(panel.id) && text ? (
        <ContextSheetNote selectable text={text} style={{ marginTop: spacing.sm }} />
      ) : null}
      {conflict && draft ? (
        <BothTexts
          theirs={newer ? clashingTexts(panel, newer, draft, { t, language }) : []}
          onKeepMine={newer?.action ? () => void profile.keepMine() : undefined}
          onTakeTheirs={profile.takeNewer}
          disabled={isBusy || !online}
        />
      ) : null}
      <CompanionFormWithModels
        {...{ deviceId, panel, disabled }}
        values={draft ?? panel.values}
        onChange={profile.edit}
        onChangeModels={profile.editModels}
        onPickModel={profile.pickModel}
      />
      {dismissAction ? (
        <ContextSheetGroup>
          <ContextSheetRow
            label={resolveRemoteText(dismissAction.label, language)}
            disabled={isBusy || !online || dismissAction.disabled}
            onPress={() => void profile.submit({ ...panel, action: dismissAction })}
            testID="companion.profile.dismiss"
          />
        </ContextSheetGroup>
      ) : null}
    </>
  )
}
