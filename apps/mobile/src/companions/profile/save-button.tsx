/*
 * Draws the button that submits a panel's form. It subscribes to the profile's state, so each
 * change to the draft or the busy flag decides anew whether it can be pressed.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { resolveRemoteText } from '@/resources/remote-text'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import type { CompanionProfile } from './companion-profile'
import type { CompanionProfilePanel } from './profile-data'
import { isDestructive } from './profile-draft'
import { isDraftDirty } from './profile-state'

interface ButtonProps {
  profile: CompanionProfile
  panel: CompanionProfilePanel
  online: boolean
}

/** Runs the form on show; one that deletes says so. */
export function SaveButton({ profile, panel, online }: ButtonProps) {
  const { t, language } = useTranslation()
  const state = useStore(profile.state)
  const { action } = panel
  // A panel without an action, or whose action has no fields, has no form to submit. The return
  // stands after the hooks because React needs them to run on every render.
  if (!action?.fields.length) return null
  const isDeletion = isDestructive(panel)
  // Offline or with an unchanged draft the button is disabled in any case; canRun is asked only
  // while nothing is running.
  const isUseless = !online || !isDraftDirty(state) || (!state.isBusy && !profile.canRun(panel))
  return (
    <MainWindowActionButton
      action={{
        label: isDeletion ? resolveRemoteText(action.label, language) : t('devices.companionProfile.save'),
        tone: isDeletion ? 'danger-solid' : 'primary',
        ...{ busy: state.isBusy, disabled: isUseless, onPress: () => void profile.submit(panel) },
        testID: 'companion.profile.save',
      }}
    />
  )
}
