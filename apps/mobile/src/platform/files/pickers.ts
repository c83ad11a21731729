/*
 * Opens the phone's own pickers for photos, camera and documents, and turns their answers into one
 * `PickResult`. Photos from the library and the camera share `readResult`; documents come in
 * another shape and are mapped on their own. Cancelling is an ordinary outcome, while unexpected
 * failures are thrown.
 */
import { getDocumentAsync } from 'expo-document-picker'
import {
  type ImagePickerAsset,
  type ImagePickerResult,
  launchCameraAsync,
  launchImageLibraryAsync,
  requestCameraPermissionsAsync,
} from 'expo-image-picker'
import type { PhotoPickOptions, PickedFile, PickResult } from './pickers-types'

const NO_CAMERA = 'ERR_MISSING_ACTIVITY_TO_HANDLE_INTENT'

/**
 * Details the picker doesn't know become null, but `durationMs` is left out entirely, as for a
 * still picture.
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

/**
 * With the default limit of 1 both multiple selection and ordering are off; a limit of 3 turns
 * them on.
 */
export async function pickPhotos({ limit = 1, videos, square }: PhotoPickOptions = {}): Promise<PickResult> {
  const result = await launchImageLibraryAsync({
    mediaTypes: videos ? ['images', 'videos'] : ['images'],
    allowsMultipleSelection: limit > 1,
    orderedSelection: limit > 1,
    selectionLimit: limit,
    quality: 1,
    ...(square && { allowsEditing: true, aspect: [1, 1] as [number, number] }),
  })
  return readResult(result)
}

export async function takePhoto(): Promise<PickResult> {
  // Asked before the camera opens, so a refusal is told apart from a cancelled photo.
  if (!(await requestCameraPermissionsAsync()).granted) return { outcome: 'denied' }
  try {
    return readResult(await launchCameraAsync({ mediaTypes: ['images'], quality: 1 }))
  } catch (error) {
    // Only this code means there is no camera app to open. Other errors, such as a full disk, must
    // not pass for a missing camera.
    if ((error as { code?: unknown }).code === NO_CAMERA) return { outcome: 'unavailable' }
    throw error
  }
}

export async function pickDocuments(): Promise<PickResult> {
  // The copy in the cache lets the app read the document right after the pick.
  const result = await getDocumentAsync({ copyToCacheDirectory: true })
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
