import { useRef, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { useViewUri } from '@/platform/files/view-uri'
import { MediaPlayer } from '@/platform/views/media-player'
import { FileTypeTile } from '../../browser/file-thumb'
import { useOpenedFile } from '../use-opened-file'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'

/** A player that went on for less than this after a new address has met a file that it can't play. */
const LEAST_GAIN_S = 1

/**
 * A film or a recording. It begins before all of it is here. The address that it comes from works for a while only:
 * with the next one it goes on where it stood.
 */
export function PlayerViewer({ file, isActive, isVisible = true, kind }: ViewerProps & { kind: 'video' | 'audio' }) {
  const { t } = useTranslation()
  const { value, error, retry, progress } = useOpenedFile(file, isActive, { stream: true })
  const address = useViewUri(value?.url)
  const startAt = useRef(0)
  const lastFailure = useRef<number | null>(null)
  const [isReady, setReady] = useState(false)
  const [isUnplayable, setUnplayable] = useState(false)
  const goOn = (at: number) => {
    const isStuck = lastFailure.current !== null && at - lastFailure.current < LEAST_GAIN_S
    lastFailure.current = at
    startAt.current = at
    if (isStuck) setUnplayable(true)
    else retry()
  }
  const beginAgain = () => {
    lastFailure.current = null
    setUnplayable(false)
    retry()
  }
  if (isUnplayable) {
    return <ViewerUnavailable name={file.name} reason={t('files.preview.readFailed')} onRetry={beginAgain} />
  }
  if (error) return <ViewerUnavailable name={file.name} reason={humanizeRemoteError(error)} onRetry={retry} />
  const label = t(kind === 'video' ? 'files.preview.fetchingVideo' : 'files.preview.fetchingAudio')
  return (
    <View style={{ flex: 1, justifyContent: 'center' }} testID="filePreview.player">
      {kind === 'audio' && isReady ? (
        <View style={{ alignItems: 'center' }}>
          <FileTypeTile name={file.name} mimeType={value?.mimeType} />
        </View>
      ) : null}
      {address ? (
        <MediaPlayer
          key={address}
          url={address}
          startAt={startAt.current}
          isVisible={isVisible}
          onReady={() => setReady(true)}
          onError={goOn}
          style={kind === 'video' ? { flex: 1 } : { width: '100%', height: 96 }}
          testID="filePreview.avPlayer"
        />
      ) : null}
      {address && isReady ? null : (
        <View pointerEvents="none" style={StyleSheet.absoluteFill}>
          <ViewerLoading label={label} progress={progress} />
        </View>
      )}
    </View>
  )
}
