/*
 * Builds the actions behind a task row and hands them to SwipeableRow together with the handler
 * for a full swipe. The actions are made for one side at a time from the current session, so pin
 * turns into unpin and archive into restore as its state changes. What an action does is left to
 * the callbacks in the props; the row itself just decides whether to close before it calls them.
 */
import { Archive, ArchiveRestore, Check, Ellipsis, Pin, PinOff } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { pinToggleAction, type SwipeRowRegistry, statusToggleAction } from '@/sessions/store/lists/session-row-actions'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { useTheme } from '@/theme/theme-provider'
import { useDisclosurePrepare } from '@/ui/disclosure/disclosure-scope'
import type { SwipeAction, SwipeSide } from './swipe-actions'
import { SwipeableRow } from './swipeable-row'

export interface SessionSwipeControls {
  registry: SwipeRowRegistry
  onTogglePin(session: RemoteSession): void
  onMarkRead(session: RemoteSession): void
  onArchive(session: RemoteSession): void
  onShowOptions(session: RemoteSession): void
}
interface RowProps extends SessionSwipeControls {
  session: RemoteSession
  testID?: string
  children: ReactNode
}

/**
 * Has to match the lengths of the two arrays that actionsOf returns, so change both together. It
 * sits outside the component so that each render passes the same object.
 */
const COUNTS = { leading: 2, trailing: 2 }

/** A task that can be dragged to the right to read or pin it, and to the left to archive it or see more. */
export function SwipeableSessionRow(props: RowProps) {
  const { session, registry, onTogglePin, onMarkRead, onArchive, onShowOptions, testID } = props
  const { colors } = useTheme()
  const { t } = useTranslation()
  const prepareMove = useDisclosurePrepare()
  const actionsOf = (side: SwipeSide, close: () => void): SwipeAction[] => {
    const isArchived = session.status === 'archived'
    // Without a testID on the row the actions get none either, instead of one like
    // "undefined.pinAction".
    const action = (name: string, fill: string, rest: Omit<SwipeAction, 'fill' | 'color' | 'testID'>): SwipeAction => ({
      ...rest,
      fill,
      color: colors.swipeActionText,
      testID: testID && `${testID}.${name}Action`,
    })
    // Closes the row first and then runs the handler; read, pin and options go through here.
    const closing = (run: (session: RemoteSession) => void) => () => {
      close()
      run(session)
    }
    // Fires when the finger goes down, so before onPress. Pin and archive carry it, read and
    // options do not.
    const onPressIn = () => prepareMove(true)
    return side === 'leading'
      ? [
          action('read', colors.swipeActionRead, {
            label: t('session.row.markRead'),
            Icon: Check,
            onPress: closing(onMarkRead),
          }),
          action('pin', colors.swipeActionPin, {
            label: pinToggleAction(session.pinnedAt).label,
            Icon: session.pinnedAt ? PinOff : Pin,
            onPress: closing(onTogglePin),
            onPressIn,
          }),
        ]
      : [
          action('archive', colors.swipeActionArchive, {
            label: statusToggleAction(session.status).label,
            Icon: isArchived ? ArchiveRestore : Archive,
            // Not wrapped in closing: close stays uncalled for archive, just as in the full swipe
            // to this side.
            onPress: () => onArchive(session),
            onPressIn,
          }),
          action('options', colors.swipeActionNeutral, {
            label: t('session.row.moreOptions'),
            Icon: Ellipsis,
            onPress: closing(onShowOptions),
          }),
        ]
  }
  return (
    <SwipeableRow
      rowKey={session.id}
      registry={registry}
      counts={COUNTS}
      actionsOf={actionsOf}
      onFullSwipe={(side, close) => {
        if (side === 'trailing') return onArchive(session)
        close()
        onMarkRead(session)
      }}
      testID={testID}
    >
      {props.children}
    </SwipeableRow>
  )
}
