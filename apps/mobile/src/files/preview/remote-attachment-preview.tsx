/*
 * Shows one attachment in a full-screen modal, with the header on top, a notice while a share is
 * running and the viewer below. The header's menu drives both pieces of behaviour: one action
 * flips `showsSource`, which the viewer receives, and the other starts the share, whose state
 * comes back from `useFileShare`.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import { Modal } from '@/platform/views/modal'
import { useTheme } from '@/theme/theme-provider'
import type { FileSource } from '../transfers/file-source'
import { FileTransferBusyNotice } from '../transfers/transfer-notice'
import { useFileShare } from '../transfers/use-file-share'
import { FileViewer, hasReadableSource } from '../viewers/file-viewer'
import { PreviewHeader } from './preview-header'

interface RemoteAttachmentPreviewProps {
  file: FileSource
  /**
   * Passed on to the viewer, and shown as the header's detail when the file's path is empty.
   */
  mimeType?: string
  onClose: () => void
}

/** A file that came with a message or waits to go with one, over the whole screen. */
export function RemoteAttachmentPreview({ file, mimeType, onClose }: RemoteAttachmentPreviewProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // The modal covers the whole screen, so its content is padded by hand to stay clear of the
  // system bars and cutouts.
  const { top, bottom, left, right } = useSafeAreaInsets()
  const { isBusy, progress, share, cancel } = useFileShare()
  const [showsSource, setShowsSource] = useState(false)
  // The label names what a press leads to, not what is showing now. The entry is offered just for
  // names that `hasReadableSource` accepts.
  const source = {
    key: 'source',
    label: t(showsSource ? 'files.preview.browserShowDocument' : 'files.preview.browserShowSource'),
    onPress: () => setShowsSource(!showsSource),
  }
  // Disabled while busy, so a second share can't be started from the menu before the first has
  // ended or been cancelled.
  const sharing = { label: t('message.attachmentPreview.share'), onPress: () => void share(file), disabled: isBusy }
  return (
    <Modal animationType="fade" onRequestClose={onClose} statusBarTranslucent visible>
      <View
        style={{
          ...{ flex: 1, backgroundColor: colors.surface },
          ...{ paddingTop: top, paddingBottom: bottom, paddingLeft: left, paddingRight: right },
        }}
        testID="files.attachmentPreview"
      >
        <PreviewHeader
          name={file.name}
          detail={file.path || mimeType}
          onClose={onClose}
          actions={[...(hasReadableSource(file.name) ? [source] : []), { key: 'share', ...sharing }]}
        />
        {isBusy ? (
          <FileTransferBusyNotice
            label={[t('files.browser.exporting'), progress].filter(Boolean).join(' · ')}
            onCancel={cancel}
            testID="files.sharing"
          />
        ) : null}
        <FileViewer file={file} isActive mimeType={mimeType} showsSource={showsSource} />
      </View>
    </Modal>
  )
}
