/*
 * Renders the sheet for adding attachments: recent photos on top, then rows for photos, camera and
 * files, then the groups passed as children. A row hands its source to attachments.add after the
 * sheet is dismissed, while a photo from the strip is resolved and given to attachments.addFiles
 * with no dismissal here. Errors from the strip go up through onError into the sheet's own state.
 */
import { Camera, Images, type LucideIcon, Paperclip } from 'lucide-react-native'
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import {
  type ContextSheetMediaAsset,
  prefetchContextSheetMediaAssets,
  resolveContextSheetMediaAssetForUpload,
} from './photos/context-sheet-media'
import { RecentPhotosStrip } from './photos/media-views'
import type { ComposerAttachments } from './use-composer-attachments'

interface ComposerAttachmentSheetProps {
  visible: boolean
  onClose: () => void
  attachments: ComposerAttachments
  /** Further groups of the composer's plus button, below photos, camera and files. */
  children?: ReactNode
}

/**
 * Each name is used as the argument of attachments.add, in the label's translation key and in the
 * test id, so a renamed one has to change in all three.
 */
const SOURCES: readonly (readonly [from: 'photos' | 'camera' | 'files', Icon: LucideIcon])[] = [
  ['photos', Images],
  ['camera', Camera],
  ['files', Paperclip],
]

/** Behind the composer's plus button. */
export function ComposerAttachmentSheet({ visible, onClose, attachments, children }: ComposerAttachmentSheetProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const [error, setError] = useState<string>()
  // Runs on mount, even while the sheet is hidden, so the assets can be ready before it opens. The
  // void keeps the effect from returning a value that React would take for a cleanup.
  useEffect(() => void prefetchContextSheetMediaAssets(), [])
  return (
    <ContextSheet
      error={error}
      visible={visible}
      onClose={onClose}
      title={t('composer.attachments.add')}
      media={<RecentPhotos enabled={visible} attachments={attachments} onError={setError} />}
      testID="composer.attachmentSheet"
    >
      <ContextSheetGroup>
        {SOURCES.map(([from, Icon]) => (
          <ContextSheetRow
            key={from}
            label={t(`composer.attachments.${from}`)}
            icon={<Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
            // A picker opens over the screen: the sheet must be gone by then.
            dismissBeforePress
            onPress={() => void attachments.add(from)}
            testID={`composer.add.${from}`}
          />
        ))}
      </ContextSheetGroup>
      {children}
    </ContextSheet>
  )
}

interface RecentPhotosProps {
  enabled: boolean
  attachments: ComposerAttachments
  onError: (text: string | undefined) => void
}

/** Shows nothing where the phone does not let the app look through its photos. */
function RecentPhotos({ enabled, attachments, onError }: RecentPhotosProps) {
  // The sets are replaced, not changed, because React compares state by identity; the updater form
  // lets several photos be added at once without losing each other's ids.
  const [busy, setBusy] = useState<ReadonlySet<string>>(new Set())
  const [added, setAdded] = useState<ReadonlySet<string>>(new Set())
  async function add(asset: ContextSheetMediaAsset): Promise<void> {
    setBusy((ids) => new Set([...ids, asset.id]))
    onError(undefined)
    try {
      const { filename, ...photo } = await resolveContextSheetMediaAssetForUpload(asset)
      // The nulls stand after the spread and so win over any size or type that the photo brings.
      await attachments.addFiles([{ ...photo, name: filename, size: null, mimeType: null }])
      // Skipped when resolving or adding throws, so such a photo is not shown as selected.
      setAdded((ids) => new Set([...ids, asset.id]))
    } catch (error) {
      onError(humanizeRemoteError(error))
    } finally {
      // Runs after a failure too, or the photo would stay busy.
      setBusy((ids) => new Set([...ids].filter((id) => id !== asset.id)))
    }
  }
  return (
    <RecentPhotosStrip
      enabled={enabled}
      onToggleAsset={(asset) => void add(asset)}
      selectedAssetIds={added}
      busyAssetIds={busy}
      testID="composer.recentPhotos"
    />
  )
}
