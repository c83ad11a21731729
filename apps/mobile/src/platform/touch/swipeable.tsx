/** A row that can be dragged aside to uncover what lies behind its ends. */
export {
  default as Swipeable,
  SwipeDirection,
  type SwipeableMethods,
  type SwipeableProps,
} from 'react-native-gesture-handler/ReanimatedSwipeable'
