import { Image, type ImageSourcePropType, StyleSheet, View } from 'react-native'
import type { WindowRect } from '@/ui/window/window-geometry'

interface SlicedArtworkProps {
  source: ImageSourcePropType
  /** Where the opening lies in the picture, in parts of it. */
  opening: WindowRect
  /** Where the opening is to lie in the box. */
  target: WindowRect
  width: number
  height: number
}

/** A picture whose opening lies exactly around something; the frame about it stretches to the edges. */
export function SlicedArtwork({ source, opening, target, width, height }: SlicedArtworkProps) {
  const columns = cuts(opening.x, opening.width, target.x, target.width, width)
  const rows = cuts(opening.y, opening.height, target.y, target.height, height)
  return (
    <View pointerEvents="none" aria-hidden style={StyleSheet.absoluteFill}>
      {rows.flatMap((row) =>
        columns.map((column) => (
          <View
            key={`${column.at}:${row.at}`}
            style={{
              ...{ position: 'absolute', overflow: 'hidden' },
              ...{ left: column.at, top: row.at, width: column.size, height: row.size },
            }}
          >
            <Image
              source={source}
              resizeMode="stretch"
              style={{
                position: 'absolute',
                ...{ left: -column.from * column.whole, top: -row.from * row.whole },
                ...{ width: column.whole, height: row.whole },
              }}
            />
          </View>
        )),
      )}
    </View>
  )
}

/** Along one side: each piece of the picture with its place in the box, and how long all of the picture would be. */
function cuts(start: number, length: number, targetStart: number, targetLength: number, box: number) {
  const inPicture = [0, start, start + length, 1]
  const inBox = [0, targetStart, targetStart + targetLength, box]
  return [0, 1, 2]
    .map((at) => {
      const [from = 0, to = 0] = inPicture.slice(at)
      const [begin = 0, end = 0] = inBox.slice(at)
      return { from, at: begin, size: end - begin, whole: (end - begin) / (to - from) }
    })
    .filter(({ size, whole }) => size > 0 && Number.isFinite(whole))
}
