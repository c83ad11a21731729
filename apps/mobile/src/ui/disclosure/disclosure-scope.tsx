import {
  type ComponentProps,
  createContext,
  type ReactNode,
  useCallback,
  useContext,
  useLayoutEffect,
  useMemo,
  useState,
} from 'react'
import Animated, { LinearTransition } from 'react-native-reanimated'
import { listDisclosureMotion } from '@/theme/tokens'
import { useMotionDuration } from '../motion/motion'
import {
  commitRegisteredLevel,
  createDisclosureController,
  type DisclosureController,
  detachDisclosureScope,
  openDisclosureWindow,
  runDisclosure,
} from './disclosure-controller'

/** Rows follow changes of their neighbours. */
const MOVING = 1

interface Scope {
  controller: DisclosureController
  level: number
}

const ScopeContext = createContext<Scope | null>(null)

/**
 * Around a long list: its rows take part in animations only while something opens, closes or leaves, and cost nothing
 * while it scrolls.
 */
export function DisclosureScope({ children }: { children: ReactNode }) {
  const [controller] = useState(createDisclosureController)
  const [level, setLevel] = useState(0)
  useLayoutEffect(() => {
    controller.setLevel = setLevel
    return () => detachDisclosureScope(controller)
  }, [controller])
  useLayoutEffect(() => commitRegisteredLevel(controller, level), [controller, level])
  const scope = useMemo(() => ({ controller, level }), [controller, level])
  return <ScopeContext value={scope}>{children}</ScopeContext>
}

/** How long rows here move now; 0 where they stand still. */
export function useDisclosureDuration(): number {
  const duration = useMotionDuration(listDisclosureMotion.duration)
  const scope = useContext(ScopeContext)
  return scope && scope.level < MOVING ? 0 : duration
}

/** Tells the list that a row is about to move or leave. */
export function useDisclosurePrepare(): (moving: boolean) => void {
  const controller = useContext(ScopeContext)?.controller
  const animated = useMotionDuration(listDisclosureMotion.duration) > 0
  return useCallback(
    (moving) => {
      if (controller) openDisclosureWindow(controller, MOVING, moving && animated)
    },
    [controller, animated],
  )
}

/** Runs a change of the list once its rows are ready to move with it. */
export function useDisclosure(): (change: () => void) => void {
  const controller = useContext(ScopeContext)?.controller
  const animated = useMotionDuration(listDisclosureMotion.duration) > 0
  return useCallback(
    (change) => (controller ? runDisclosure(controller, change, MOVING, animated) : change()),
    [controller, animated],
  )
}

/** The cell of a list whose rows make room for each other. */
function DisclosureListCell(props: ComponentProps<typeof Animated.View>) {
  const duration = useDisclosureDuration()
  return <Animated.View {...props} layout={duration ? LinearTransition.duration(duration) : undefined} />
}

export const createDisclosureListCell = () => DisclosureListCell
