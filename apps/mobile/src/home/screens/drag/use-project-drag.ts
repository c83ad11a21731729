/*
 * Lets a long press pick up a project header and reports where it was dropped. At the start all
 * registered headers are measured once, and moves are then compared with those frames, so
 * scrolling is held for as long as the drag lasts. Position goes through a shared value and the
 * drop index through a store. The gesture calls start, move and end in that order, but start is
 * asynchronous, so the end may come before the measuring is done.
 */
import { useMemo, useRef } from 'react'
import { usePanGesture } from 'react-native-gesture-handler'
import { type SharedValue, useSharedValue } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { createStore, type Store } from '@/lib/store'
import { holdScroll } from '@/platform/touch/hold-scroll'
import { playHaptic } from '@/ui/play-haptic'
import type { ViewRef } from '@/ui/view-ref'
import { projectDropIndexFromY } from '../../data/projects/manual-project-order'

/** How long a finger rests on a project before it can carry it. */
const PROJECT_DRAG_DELAY_MS = 600

interface HeaderLayout {
  key: string
  y: number
  height: number
}
export interface CarriedProject {
  key: string
  title: string
  count: number
}
export interface DragState extends CarriedProject {
  /** The headers on the screen, from top to bottom, in the window. */
  layouts: readonly HeaderLayout[]
  /** The place among the other headers. */
  hoverIndex: number
  height: number
  width: number
  x: number
  /**
   * The root's top in the window. Headers and finger are given in window coordinates too, and
   * subtracting this turns them into places within the screen.
   */
  rootY: number
}

export interface ProjectDrag {
  state: Store<DragState | null>
  /** Where the carried header stands, below the screen's top. */
  top: SharedValue<number>
  headers: Map<string, ViewRef>
  start(project: CarriedProject, absoluteY: number): void
  move(absoluteY: number): void
  end(): void
}

interface Carrying {
  root: { current: ViewRef | null }
  onStart(): void
  onDrop(projectKey: string, drawnKeys: string[], hoverIndex: number): void
}

const frameOf = (view: ViewRef) =>
  new Promise<{ x: number; y: number; width: number; height: number }>((resolve) =>
    view.measureInWindow((x, y, width, height) => resolve({ x, y, width, height })),
  )

export const otherHeaders = ({ layouts, key }: Pick<DragState, 'layouts' | 'key'>): HeaderLayout[] =>
  layouts.filter((layout) => layout.key !== key)

/** Carries a project's header to another place among those on the screen. */
export function useProjectDrag(carrying: Carrying): ProjectDrag {
  const latest = useRef(carrying)
  // The returned object is built once, so it reaches the callbacks of the last render through this
  // ref.
  latest.current = carrying
  const top = useSharedValue(0)
  return useMemo(() => {
    const state = createStore<DragState | null>(null)
    const headers = new Map<string, ViewRef>()
    // Both start and end raise this number. A start whose measuring finishes after the finger has
    // left finds another number and shows nothing.
    let drags = 0
    // How far below the header's top the finger took hold, so that the header does not jump to the
    // finger.
    let grip = 0
    let release = () => {}
    return {
      state,
      top,
      headers,
      async start(project, absoluteY) {
        drags += 1
        const mine = drags
        // An earlier hold on scrolling is let go before a new one is taken, or its release
        // function would be lost.
        release()
        release = holdScroll()
        latest.current.onStart()
        const root = latest.current.root.current
        if (!root) return
        const [{ y: rootY }, ...frames] = await Promise.all([
          frameOf(root),
          ...[...headers].map(async ([key, view]) => ({ key, ...(await frameOf(view)) })),
        ])
        // Views without a height are left out, and the rest are sorted, since a map keeps the
        // order of insertion and not that of the screen.
        const layouts = frames.filter(({ height }) => height > 0).sort((a, b) => a.y - b.y)
        const own = layouts.find(({ key }) => key === project.key)
        if (mine !== drags || !own) return
        playHaptic('selection')
        // With the header at 300, the finger at 320 and the root at 50, the grip is 20 and the top
        // 250. Moving to 400 gives 400 - 20 - 50 = 330.
        grip = absoluteY - own.y
        top.value = own.y - rootY
        const hoverIndex = projectDropIndexFromY(otherHeaders({ layouts, key: own.key }), absoluteY)
        const { x, width, height } = own
        state.set({ ...project, layouts, hoverIndex, x, width, height, rootY })
      },
      move(absoluteY) {
        const drag = state.get()
        if (!drag) return
        top.value = absoluteY - grip - drag.rootY
        const hoverIndex = projectDropIndexFromY(otherHeaders(drag), absoluteY)
        // The store changes just when the place does, which spares its readers a render for each
        // movement of the finger.
        if (hoverIndex !== drag.hoverIndex) state.set({ ...drag, hoverIndex })
      },
      end() {
        drags += 1
        release()
        const drag = state.get()
        state.set(null)
        if (!drag) return
        // These keys include the carried project, while the index counts the places among the
        // others. Whoever takes the drop has to reconcile the two.
        const drawnKeys = drag.layouts.map(({ key }) => key)
        latest.current.onDrop(drag.key, drawnKeys, drag.hoverIndex)
      },
    } satisfies ProjectDrag
  }, [top])
}

export function useProjectDragGesture(drag: ProjectDrag | null, project: CarriedProject) {
  const start = (absoluteY: number) => drag?.start(project, absoluteY)
  const move = (absoluteY: number) => drag?.move(absoluteY)
  const end = () => drag?.end()
  return usePanGesture({
    enabled: drag !== null,
    activateAfterLongPress: PROJECT_DRAG_DELAY_MS,
    // Gesture callbacks run as worklets on the UI thread, and the drag lives on the JavaScript
    // thread, so each event is handed over.
    onActivate: (event) => {
      'worklet'
      scheduleOnRN(start, event.absoluteY)
    },
    onUpdate: (event) => {
      'worklet'
      scheduleOnRN(move, event.absoluteY)
    },
    // This also runs when the press was too short or was cancelled. `end` then finds no state and
    // reports no drop.
    onFinalize: () => {
      'worklet'
      scheduleOnRN(end)
    },
  })
}
