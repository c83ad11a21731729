/*
 * Opens a folder's pictures in the lightbox, starting with the one that was tapped. Entries are
 * filtered by the same rule that gives grid cells their pictures, and each gets a remote address
 * that the session media resolves when the lightbox asks. The media object belongs to this
 * component and is released with it.
 */
import { useEffect, useMemo } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { createSessionMedia } from '@/sessions/session-screen/files/session-media'
import { joinRelPath } from '../kinds/remote-paths'
import { ImageLightbox } from '../lightbox/image-lightbox'
import type { LightboxAnnotation } from '../lightbox/lightbox-types'
import { accountMediaCache } from '../transfers/account-media-cache'
import { remoteFileMediaUrl } from '../transfers/media-urls'
import type { RemoteFiles } from '../transfers/remote-files'
import type { BrowsedFolder } from './browsed-folder'
import { type FileBrowserItem, fileThumbKind } from './file-browser-items'
import { fileThumbnails } from './file-thumbnails'

interface FolderGalleryProps {
  folder: BrowsedFolder
  files: RemoteFiles
  items: readonly FileBrowserItem[]
  /** The picture to begin with. */
  opened: FileBrowserItem
  annotation: LightboxAnnotation
  onClose: () => void
}

/** The pictures of a folder, one beside the other. */
export function FolderGallery({ folder, files, items, opened, annotation, onClose }: FolderGalleryProps) {
  const { deviceId, workdir } = folder
  // Tied to the identity of files: a new object there builds new media and releases the old, so
  // the owner should keep it stable between renders.
  const media = useMemo(
    () =>
      createSessionMedia({
        ...{ deviceId, objects: files.objects, fetchRemoteMedia: files.transport.fetchRemoteMedia },
        // A function, so that the account is read when the cache is opened and not when the media
        // is created.
        openCache: () => accountMediaCache(getMobileAuthOwner().accountKey),
      }),
    [deviceId, files],
  )
  // The cleanup runs on unmount and also when another media object takes over.
  useEffect(() => media.release, [media])
  // Thumbnails are only peeked at, which starts no load: a picture whose cell was never in sight
  // simply has none here.
  const images = useMemo(
    () =>
      items
        .filter((item) => fileThumbKind(item) === 'image')
        .map((item) => ({
          ...{ key: item.key, title: item.name, payload: { media: {} } },
          thumbnail: fileThumbnails.peek({ transport: files.transport, folder, item }),
          // Another version of a picture is another picture.
          url: remoteFileMediaUrl(joinRelPath(workdir, item.relPath), files.host, { version: item.mtimeMs }),
        })),
    [items, folder, workdir, files],
  )
  return (
    <ImageLightbox
      images={images}
      initialImageKey={opened.key}
      annotation={annotation}
      onResolveRemoteMedia={media.resolve}
      onClose={onClose}
    />
  )
}
