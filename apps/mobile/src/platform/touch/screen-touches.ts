import type { GestureResponderEvent } from 'react-native'
import type { ScreenTouchHandlers, ScreenTouchWatcher } from './screen-touches-types'

const read = ({ nativeEvent }: GestureResponderEvent) => ({
  pageX: nativeEvent.pageX,
  pageY: nativeEvent.pageY,
  timestamp: Number(nativeEvent.timestamp),
  fingers: nativeEvent.touches.length,
})

/** For the outermost view: shows the watcher every touch inside it and takes none. */
export function watchScreenTouches(watcher: ScreenTouchWatcher): ScreenTouchHandlers {
  return {
    onTouchStart: (event) => watcher.start(read(event)),
    onTouchMove: (event) => watcher.move(read(event)),
    onTouchEnd: (event) => watcher.end(read(event)),
    onTouchCancel: () => watcher.cancel(),
  }
}
