/*
 * Shows the notification level of a group as a row that opens a menu, and saves the choice through
 * the parent's callback. The level shown comes from the mode property, so a new one appears when
 * the parent passes it down, not when the save ends. While saving, the row is locked and says so;
 * a failure adds a note below it.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { BotGroupMenu } from '../menu/bot-group-menu'

/**
 * Each value is also a text key, and with 'Hint' appended the key of the footer.
 */
const LEVELS = ['all', 'mentions', 'none'] as const
type Level = (typeof LEVELS)[number]

interface NotificationProps {
  mode: string
  disabled: boolean
  save(level: Level): Promise<unknown>
}

/** When the group may call the user. */
export function GroupNotificationSettings({ mode, disabled, save }: NotificationProps) {
  const { t } = useTranslation()
  const text = (name: string) => t(`groupChat.settings.notifications.${name}`)
  const [isSaving, setSaving] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  // Written on every render so that the failure handler in choose, which still holds the mode of
  // the render it began in, can see the present one. If 'none' is chosen and the save fails after
  // the mode has become 'none' anyway, no error is shown.
  const latest = useRef(mode)
  latest.current = mode
  // biome-ignore lint/correctness/useExhaustiveDependencies: whatever changed it, the failure is over
  useEffect(() => setFailed(false), [mode])
  const choose = async (id: string) => {
    // The menu hands over a plain string; the lookup narrows it to a level and drops anything
    // else. Choosing the present level sends nothing.
    const level = LEVELS.find((one) => one === id)
    if (!level || isSaving || level === mode) return
    setSaving(true)
    setFailed(false)
    // Set by other means meanwhile, it counts as saved.
    await save(level).catch(() => setFailed(latest.current !== level))
    // Reached after a failure too, since the rejection has been handled above; otherwise the row
    // would stay locked.
    setSaving(false)
  }
  const label = text('title')
  const value = text(isSaving ? 'saving' : mode)
  const isOff = disabled || isSaving
  return (
    <ContextSheetGroup footer={text(`${mode}Hint`)}>
      <BotGroupMenu
        title={label}
        accessibilityLabel={`${label}: ${value}`}
        disabled={isOff}
        sections={[
          { id: 'notifications', options: LEVELS.map((id) => ({ id, title: text(id), selected: id === mode })) },
        ]}
        onSelect={(id) => void choose(id)}
        testID="botGroup.settings.notifications"
      >
        {(open) => (
          <ContextSheetRow
            {...{ label, value }}
            disabled={isOff}
            onPress={open}
            testID="botGroup.settings.notifications.value"
          />
        )}
      </BotGroupMenu>
      {hasFailed ? (
        <ContextSheetNote text={text('saveFailed')} tone="error" testID="botGroup.settings.notifications.error" />
      ) : null}
    </ContextSheetGroup>
  )
}
