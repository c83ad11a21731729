/*
 * Shows the current bubble colour as a settings row and opens the sheet in which it is changed.
 * The row holds just whether the sheet is open; the preference itself comes from the theme hook.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useUserBubbleAppearance } from '@/theme/user-bubble/use-user-bubble-appearance'
import { USER_BUBBLE_PRESETS, type UserBubblePreset } from '@/theme/user-bubble/user-bubble-colors'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import { UserBubbleSettings } from './user-bubble-settings'

export function UserBubbleRow() {
  const { t } = useTranslation()
  const { preference } = useUserBubbleAppearance()
  const [open, setOpen] = useState(false)
  // The cast merely satisfies includes, as the preference may be some other text. Such a value has
  // no translation here and is shown as it stands.
  const isPreset = USER_BUBBLE_PRESETS.includes(preference as UserBubblePreset)
  return (
    <>
      <ActionInfoRow
        label={t('settings.appearance.userBubble.title')}
        value={isPreset ? t(`settings.appearance.userBubble.${preference}`) : preference}
        onPress={() => setOpen(true)}
        testID="settings.userBubble"
      />
      <MountOnFirstOpen open={open}>
        {() => <UserBubbleSettings visible={open} onClose={() => setOpen(false)} />}
      </MountOnFirstOpen>
    </>
  )
}
