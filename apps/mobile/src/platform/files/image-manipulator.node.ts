import type { ManipulateImage } from './image-manipulator-types'

/** There are no pictures in Node: callers take the original. */
export const manipulateImage: ManipulateImage = async () => {
  throw new Error('Images cannot be changed here')
}
