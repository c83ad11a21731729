/*
 * Shows the button for more actions and connects it to one of two menus, depending on whether the
 * platform has native pull-down menus. Both get the same items, the same locked actions and the
 * same onAction. Only the sheet needs the open state held here, as the native menu wraps the
 * button, which then gets no onPress.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { NativePullDownMenu, usesNativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { MessageActionSheet } from './message-action-sheet'
import { MessageMoreButton } from './message-control-button'
import type { MessageMenuAction, MessageMenuItem } from './message-menu'

interface MessageMenuButtonProps {
  buttonSize: number
  iconSize: number
  items: readonly MessageMenuItem[]
  isLocked: boolean
  onAction: (action: MessageMenuAction) => void
}

/** Those that would fall over one another while the conversation is being changed. */
const LOCKED_ACTIONS: readonly MessageMenuAction[] = ['edit', 'rewind', 'delete']

/** Leads to what else can be done with a message: a menu at the button, or a sheet where there are no such menus. */
export function MessageMenuButton({ items, isLocked, onAction, ...size }: MessageMenuButtonProps) {
  const { t } = useTranslation()
  // The sheet is visible only while this is true as well, so one left open does not lie over
  // another view when this history stops being the active one.
  const isShown = useMessageHistoryActive()
  const [open, setOpen] = useState(false)
  const disabledActions = isLocked ? LOCKED_ACTIONS : []
  // Used as padding and as an equal negative margin: a 28 point button gets 8 and -8, so the
  // menu's touch area grows to 44 while the layout around it stays put.
  const finger = (44 - size.buttonSize) / 2
  if (usesNativePullDownMenu())
    return (
      <NativePullDownMenu
        accessibilityLabel={t('message.renderer.moreActions')}
        actions={items.map(({ id, label, destructive }) => ({
          ...{ id, title: label, destructive, disabled: disabledActions.includes(id) },
        }))}
        onAction={(id) => onAction(id as MessageMenuAction)}
        style={{ padding: finger, margin: -finger }}
        testID="message.menu"
      >
        <MessageMoreButton {...size} />
      </NativePullDownMenu>
    )
  return (
    <>
      <MessageMoreButton {...size} onPress={() => setOpen(true)} />
      <MessageActionSheet
        disabledActions={disabledActions}
        items={items}
        onAction={onAction}
        onClose={() => setOpen(false)}
        visible={open && isShown}
      />
    </>
  )
}
