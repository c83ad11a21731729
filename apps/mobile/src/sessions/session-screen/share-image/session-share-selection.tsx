/*
 * Shows the bar for ticked messages and, separately, renders the picture once a share has been
 * ordered. Neither is nested in the other: the bar follows this screen's selection and the picture
 * follows the order alone, so it can stay mounted after the selection has ended. The order's run
 * is the picture's key, so a new run mounts a new picture instead of reusing the old one.
 */
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { useStore } from '@/lib/use-store'
import { shareSelectionStore } from '../../share-image/selection/share-selection'
import { ShareSelectionBar } from '../../share-image/selection/share-selection-bar'
import { useShareSelectionCount, useShareSelectionOfScreen } from '../../share-image/selection/use-share-selection'
import { useSessionScreen } from '../session-screen-context'
import { SessionPicture } from './session-picture'
import { useSelectionShare } from './use-selection-share'

/** Stands in the composer's place while messages are ticked, and makes the picture of them. */
export function SessionShareSelection({ style }: { style: StyleProp<ViewStyle> }) {
  const screen = useSessionScreen()
  const { sessionId } = screen.place
  const isSelecting = useShareSelectionOfScreen(sessionId)
  const { order, share } = useSelectionShare(screen)
  return (
    <>
      {isSelecting ? (
        <View style={style}>
          <SelectionBar onShare={() => void share()} />
        </View>
      ) : null}
      {order ? <SessionPicture key={order.run} {...order} /> : null}
    </>
  )
}

/** Apart: every tick draws it again. */
function SelectionBar({ onShare }: { onShare: () => void }) {
  const busy = useStore(useSessionScreen().isSharing)
  const count = useShareSelectionCount()
  return <ShareSelectionBar busy={busy} count={count} onCancel={shareSelectionStore.exit} onShare={onShare} />
}
