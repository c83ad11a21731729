/** A row that can be dragged aside to uncover what lies behind its ends. */
export {
  default as Swipeable,
  type SwipeableMethods,
  type SwipeableProps,
  SwipeDirection,
} from 'react-native-gesture-handler/ReanimatedSwipeable'
