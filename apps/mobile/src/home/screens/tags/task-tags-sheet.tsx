/*
 * Shows the tag panel of one task in a sheet that snaps to heights computed from the window and
 * the top inset. The panel reports its current page through onPageChange, and the sheet takes its
 * title and its way back from that page. Visibility belongs to the parent; the snap position is
 * kept here and starts at half.
 */
import { useState } from 'react'
import { useWindowDimensions } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { SheetModal } from '@/ui/sheets/sheet-modal'
import { SheetSurface } from '@/ui/sheets/sheet-surface'
import { type ContextSheetSnap, computeContextSheetSnapHeights } from '@/ui/sheets/snap-heights'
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
  const window = useWindowDimensions()
  const insets = useSafeAreaInsets()
  const [snap, setSnap] = useState<ContextSheetSnap>('half')
  const { page, back, backDisabled, onPageChange } = useTaskTagsNativePage()
  // Uses || so that an empty id falls through to the next one as well. The result is also part of
  // the panel's key, so another computer or task mounts a fresh panel instead of reusing the state
  // of the last one.
  const deviceId = props.deviceId || session.canonicalDeviceId || session.deviceLinkDeviceId || ''
  // Undefined without a page and while going back is disabled. A close request from the system
  // then goes to onClose, otherwise it goes one page back.
  const goBack = page && !backDisabled ? back : undefined
  return (
    <SheetModal
      visible={visible}
      keyboardAvoiding
      keyboardAvoidingBehavior="padding"
      onBackdropPress={onClose}
      onRequestClose={goBack ?? onClose}
      onClosed={onClosed}
      backdropTestID="taskTags.sheet.backdrop"
    >
      <SheetSurface
        title={taskTagsPageTitle(page, t)}
        onBack={goBack}
        backAccessibilityLabel={t('taskTags.back')}
        onClose={onClose}
        snap={snap}
        onSnapChange={setSnap}
        heights={computeContextSheetSnapHeights({ screenHeight: window.height, safeAreaTopInset: insets.top })}
        bottomInset={insets.bottom}
        testID="taskTags.sheet"
        renderScrollContent={(scroll) => (
          <TaskTagsPanel key={`${deviceId}:${session.id}`} {...{ session, deviceId, disabled, onPageChange, scroll }} />
        )}
      />
    </SheetModal>
  )
}
