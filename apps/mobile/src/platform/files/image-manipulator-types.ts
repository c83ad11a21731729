export interface ImageChange {
  /** Cut out before anything else, in the picture's own points. */
  crop?: { originX: number; originY: number; width: number; height: number }
  /** The side that is named; the other one follows. */
  resize: { width: number } | { height: number } | null
  format: 'jpeg' | 'png'
  /** Quality from 0 to 1. */
  compress: number
}
/** Writes the changed image beside the old one and tells where. */
export type ManipulateImage = (
  path: string,
  change: ImageChange,
) => Promise<{ uri: string; width: number; height: number }>
