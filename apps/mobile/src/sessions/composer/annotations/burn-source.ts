/*
 * Prepares the picture that is handed to the burning page. A plan made from type, size and
 * platform says whether it has to be shrunk or converted first; without a plan, or without a
 * usable result, the source goes on unchanged. The source file itself is left in place, and a
 * converted copy is the caller's to delete.
 */
import { deviceInfo } from '@/platform/device/device-info'
import { manipulateImage } from '@/platform/files/image-manipulator'
import { removeTemporaryFiles } from '../attachments/temporary-files'
import {
  type AnnotationBurnSourcePlan,
  isAnnotationBurnSourceResultUsable,
  planAnnotationBurnSource,
} from './annotation-burn-in'
import type { LocalImage } from './annotation-files'

export interface NaturalSize {
  naturalWidth?: number
  naturalHeight?: number
}

export interface BurnSource {
  uri: string
  mimeType: string
  /**
   * The size that the marks are measured against when the picture was shrunk; absent when the plan
   * names none.
   */
  strokeSpace?: { width: number; height: number }
  /** Made for the burn alone. */
  temporary?: string
}

export const runAnnotationBurnSourcePlan = (uri: string, { resize, format, compress }: AnnotationBurnSourcePlan) =>
  manipulateImage(uri, { resize, format, compress })

/** Shrinks what is too large for the page and converts what it cannot read; where that fails, the page gets all. */
export async function prepareBurnSource({ uri, mimeType }: LocalImage, size: NaturalSize): Promise<BurnSource> {
  const { naturalWidth = 0, naturalHeight = 0 } = size
  const plan = planAnnotationBurnSource({ mimeType, naturalWidth, naturalHeight, platformOS: deviceInfo.platform })
  // A conversion that throws counts as none made and is not reported.
  const made = plan && (await runAnnotationBurnSourcePlan(uri, plan).catch(() => null))
  if (!plan || !made) return { uri, mimeType }
  if (!isAnnotationBurnSourceResultUsable(plan, made, { width: naturalWidth, height: naturalHeight })) {
    // Nobody else learns of this copy, so it has to be removed here.
    await removeTemporaryFiles([made.uri])
    return { uri, mimeType }
  }
  const { strokeSpace, format } = plan
  // `temporary` names the same file as `uri`. The fallbacks above leave it out, because their uri
  // is the source, which must outlive the burn.
  return { uri: made.uri, mimeType: `image/${format}`, ...(strokeSpace && { strokeSpace }), temporary: made.uri }
}
