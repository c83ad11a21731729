import type { ImageLoadEventData } from 'expo-image'
import { useEffect, useState } from 'react'
import type { ViewStyle } from 'react-native'
import { LruCache } from '@/lib/lru-cache'
import type { MessageContentLayout } from '../../message-content-layout'

export interface PictureSize {
  width: number
  height: number
}

const LEAST_TOUCHED = 44

/** Of pictures seen before: they open at their size, and nothing below them moves. One that is its own address is not kept. */
const known = new LruCache<string, PictureSize>({
  maxEntries: 200,
  maxBytes: 200_000,
  sizeOf: (_, address) => address.length,
})
type Address = string | null | undefined
const sizeAt = (address: Address) => (address ? known.get(address) : undefined)

/** How large a picture is by itself, and what tells that once it has loaded. A sent one gets a second address. */
export function useNaturalSize(address: Address, other?: Address) {
  const [size, setSize] = useState(() => sizeAt(address) ?? sizeAt(other))
  useEffect(() => {
    for (const one of [address, other]) if (size && one) known.set(one, size)
  }, [size, address, other])
  const noteLoaded = ({ source: { width, height } }: ImageLoadEventData) => {
    if (width > 0 && height > 0) setSize({ width, height })
  }
  return [size, noteLoaded] as const
}

/** The whole picture within a box, never enlarged; the box itself while its size is not known. */
export function attachmentImageDisplaySize(natural: PictureSize | undefined, width: number, height: number) {
  if (!natural || !(natural.width > 0 && natural.height > 0)) return { width, height }
  const scale = Math.min(width / natural.width, height / natural.height, 1)
  const scaled = (side: number) => Math.max(1, Math.round(side * scale))
  return { width: scaled(natural.width), height: scaled(natural.height) }
}

/** The room that a picture of a message takes. */
export function useAttachmentSize(layout: MessageContentLayout, address: Address, other?: Address) {
  const [natural, noteLoaded] = useNaturalSize(address, other)
  const { attachmentImageMaxWidth, attachmentImageMaxHeight } = layout
  const size = attachmentImageDisplaySize(natural, attachmentImageMaxWidth, attachmentImageMaxHeight)
  const room: ViewStyle = { ...size, maxWidth: '100%', minWidth: LEAST_TOUCHED, minHeight: LEAST_TOUCHED }
  return [room, noteLoaded] as const
}
