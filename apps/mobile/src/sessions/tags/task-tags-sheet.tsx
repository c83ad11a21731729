/*
 * Wraps the tags panel in a context sheet and links the two through the page hook. The panel
 * reports its page and its way back, and the sheet takes its title and back button from them.
 */
import { useTranslation } from '@/i18n/use-translation'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import type { RemoteSession } from '../store/remote-session'
import { taskTagsPageTitle, useTaskTagsNativePage } from './task-tags-page'
import { TaskTagsPanel } from './task-tags-panel'

interface SheetProps {
  session: RemoteSession
  /** The computer that has the task; without it, the one that the task names. */
  deviceId?: string
  disabled?: boolean
  visible: boolean
  onClose(): void
  onClosed?: () => void
}

/** The tags of one task. */
export function TaskTagsSheet({ session, disabled = false, visible, onClose, onClosed, ...props }: SheetProps) {
  const { t } = useTranslation()
  const { page, back, backDisabled, onPageChange } = useTaskTagsNativePage()
  // An empty id is passed over like a missing one. If none is left, the empty string makes the
  // panel read-only.
  const deviceId = props.deviceId || session.canonicalDeviceId || session.deviceLinkDeviceId || ''
  // The panel's key joins computer and task, so a change of either one mounts a new panel with a
  // new editor.
  return (
    <ContextSheet
      visible={visible}
      title={taskTagsPageTitle(page, t)}
      onBack={page && !backDisabled ? back : undefined}
      onClose={onClose}
      onClosed={onClosed}
      testID="taskTags.sheet"
      renderScrollContent={(scroll) => (
        <TaskTagsPanel key={`${deviceId}:${session.id}`} {...{ session, deviceId, disabled, onPageChange, scroll }} />
      )}
    />
  )
}
