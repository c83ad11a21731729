/*
 * Crops, resizes and saves a picture with `expo-image-manipulator`.
 */
import { ImageManipulator, SaveFormat } from 'expo-image-manipulator'
import type { ManipulateImage } from './image-manipulator-types'

export const manipulateImage: ManipulateImage = async (path, { crop, resize, format, compress }) => {
  const context = ImageManipulator.manipulate(path)
  try {
    // Cropping comes first because its rectangle is in points of the unscaled picture.
    if (crop) context.crop(crop)
    if (resize) context.resize(resize)
    const image = await context.renderAsync()
    // Image and context are released separately, even when saving fails.
    try {
      return await image.saveAsync({ format: format === 'png' ? SaveFormat.PNG : SaveFormat.JPEG, compress })
    } finally {
      image.release()
    }
  } finally {
    context.release()
  }
}
