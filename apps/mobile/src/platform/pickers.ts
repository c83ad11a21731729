/*
 * Opens Expo's pickers for photos, the camera and documents, and brings their different answers
 * into one PickResult. Cancelling is an outcome of its own, not an error.
 */
import { getDocumentAsync } from 'expo-document-picker'
import {
  type ImagePickerAsset,
  type ImagePickerResult,
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
} from 'expo-image-picker'
import type { DocumentPickOptions, PhotoPickOptions, PickedFile, PickResult } from './pickers-types'

/**
 * Details the picker doesn't know become null, but `durationMs` is left out altogether when there
 * is no duration. A duration of 0 is kept.
 */
function readAsset(asset: ImagePickerAsset): PickedFile {
  return {
    uri: asset.uri,
    name: asset.fileName ?? null,
    size: asset.fileSize ?? null,
    mimeType: asset.mimeType ?? null,
    width: asset.width,
    height: asset.height,
    ...(asset.duration != null && { durationMs: asset.duration }),
  }
}

function readResult(result: ImagePickerResult): PickResult {
  return result.canceled ? { outcome: 'cancelled' } : { outcome: 'picked', files: result.assets.map(readAsset) }
}

export async function pickPhotos({ limit = 1, videos, squareCrop }: PhotoPickOptions = {}): Promise<PickResult> {
  // With the default limit of 1 the user picks a single item; a limit of 5 allows several and
  // keeps the order in which they were tapped.
  const result = await launchImageLibraryAsync({
    mediaTypes: videos ? ['images', 'videos'] : ['images'],
    allowsMultipleSelection: limit > 1,
    orderedSelection: limit > 1,
    selectionLimit: limit,
    quality: 1,
    ...(squareCrop && { allowsEditing: true, aspect: [1, 1] }),
  })
  return readResult(result)
}

export async function takePhoto(): Promise<PickResult> {
  // Asked before the camera opens; of the three pickers only this one can answer 'denied'.
  if (!(await requestCameraPermissionsAsync()).granted) return { outcome: 'denied' }
  return readResult(await launchCameraAsync({ mediaTypes: ['images'], quality: 1 }))
}

export async function pickDocuments({ multiple, types }: DocumentPickOptions = {}): Promise<PickResult> {
  // Without `types` the key is left out, so the picker's own default applies.
  const result = await getDocumentAsync({ multiple, copyToCacheDirectory: true, ...(types && { type: types }) })
  if (result.canceled) return { outcome: 'cancelled' }
  return {
    outcome: 'picked',
    files: result.assets.map(({ uri, name, size, mimeType }) => ({
      uri,
      name,
      size: size ?? null,
      mimeType: mimeType ?? null,
    })),
  }
}
