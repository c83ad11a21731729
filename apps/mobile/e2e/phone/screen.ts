/*
 * Plays the native side of React Native's renderer in plain JavaScript. The renderer builds
 * immutable-style node trees through `manager`, and `completeRoot` stores one tree for each
 * surface. A zero-delay timer then lays out the stored trees together and rebuilds the lookups by
 * tag. Layout, scroll and modal events go back through the handler the renderer registered.
 * Because a change makes a new node with the same tag, state that must outlive a render is keyed
 * by tag, and questions about frames or parents are answered from the last finished layout.
 */
import { layOut, type Size } from './layout'
import { viewAt } from './touch'
import { everyNode, type Frame, isModal, isScrollView, isStretch, type ViewNode } from './view-tree'

type EventHandler = (handle: object, type: string, payload: Record<string, unknown>) => void
type Place = { x: number; y: number }

const NOWHERE: Frame = { x: 0, y: 0, left: 0, top: 0, width: 0, height: 0 }
export const NAVIGATION_BAR = 16
export const INSETS = { top: 24, bottom: NAVIGATION_BAR, left: 0, right: 0 }
const DRAG_STEPS = 8
const PRIORITIES = {
  unstable_DiscreteEventPriority: 2,
  unstable_ContinuousEventPriority: 8,
  unstable_DefaultEventPriority: 32,
  unstable_IdleEventPriority: 268435456,
}

/** What stands on the phone's screen: takes the views from the app, lays them out, and tells the app what happens to them. */
export class Screen {
  size: Size
  private readonly surfaces = new Map<number, readonly ViewNode[]>()
  /**
   * Scroll offsets by tag, kept apart from the nodes so that they survive clones. Layout reads
   * them, and `scrollTo` is the one place that writes them.
   */
  private readonly scrolled = new Map<number, Place>()
  /** What the app has changed of a view without describing it anew, as animations do. */
  private readonly changes = new Map<number, object>()
  private readonly commands: (node: ViewNode, name: string, args: unknown[]) => void
  private readonly report: (problem: string) => void
  private readonly changed: () => void
  private dragged: ViewNode | null = null
  /**
   * The surfaces' trees with `changes` merged in. This and the three maps below are replaced
   * together in `layOutNow`, so between a commit and the next layout they still describe the older
   * tree.
   */
  private shown: readonly ViewNode[] = []
  private frames = new Map<number, Frame>()
  private parents = new Map<number, ViewNode>()
  private current = new Map<number, ViewNode>()
  private handler: EventHandler = () => undefined
  private layoutIsDue = false

  constructor(size: Size, commands: Screen['commands'], changed: () => void, report: Screen['report']) {
    this.size = size
    this.report = report
    this.commands = commands
    this.changed = changed
  }

  get nodes(): readonly ViewNode[] {
    return [...everyNode(this.shown)]
  }

  /** Without what is kept for later, such as a list behind the conversation that was opened from it. */
  get visible(): readonly ViewNode[] {
    const isVisible = ({ props }: ViewNode) => props.display !== 'none' && props.opacity !== 0
    return [...everyNode(this.shown, isVisible)]
  }

  /** The phone is held the other way. */
  turn(): void {
    this.size = { width: this.size.height, height: this.size.width }
    this.layOutSoon()
  }

  /** What a finger there touches. */
  viewAt(x: number, y: number): ViewNode | null {
    // The last modal in tree order takes the touch alone, so nothing behind it can be reached,
    // even where the modal itself has no view.
    const window = this.nodes.findLast(isModal)
    return viewAt(window ? [window] : this.shown, x, y, (node) => this.frameOf(node))
  }

  /** The view itself, the text that it is a stretch of, or the control whose face it is. */
  touchableOf(node: ViewNode): ViewNode {
    // For a stretch inside a text inside a face with pointerEvents 'none' inside a button, the
    // list is text, face, button and so on. The outermost 'none' is at index 1, so index 2, the
    // button, is the answer. Without any 'none', -1 + 1 picks the first view that is not a
    // stretch.
    const around = [...this.ancestorsOf(node)].filter((view) => !isStretch(view))
    return around[around.findLastIndex(({ props }) => props.pointerEvents === 'none') + 1] ?? node
  }

  /** From the view itself up to the window. */
  *ancestorsOf(node: ViewNode): Generator<ViewNode> {
    for (let at: ViewNode | undefined = node; at; at = this.parents.get(at.tag)) yield at
  }

  /**
   * A view that has not been laid out gets a frame of zeros, so measuring it answers instead of
   * failing.
   */
  frameOf(node: { tag: number }): Frame {
    return this.frames.get(node.tag) ?? NOWHERE
  }

  /**
   * The handle is looked up by tag at the moment of sending, since the caller may hold a node from
   * an earlier render. A view that was not in the last layout gets no event.
   */
  send(node: { tag: number }, type: string, payload: Record<string, unknown>): void {
    const now = this.current.get(node.tag)
    if (now) this.handler(now.handle, type, { target: now.tag, ...payload })
  }

  /** A finger drags the content so far and lets it go; pages come to rest where one begins. */
  async drag(node: ViewNode, by: Place): Promise<void> {
    const from = this.scrolled.get(node.tag) ?? { x: 0, y: 0 }
    const event = () => ({ contentOffset: this.scrolled.get(node.tag) ?? from })
    this.dragged = node
    this.send(node, 'topScrollBeginDrag', event())
    // A drag by 80 moves the content 10 at a time. The pause after each step lets due layouts and
    // the app's own scroll commands run in between, as they would under a real finger.
    for (let step = 1; step <= DRAG_STEPS; step += 1) {
      // From where the content stands now: the app may have moved it under the finger.
      const { x, y } = event().contentOffset
      this.scrollTo(node, { x: x + by.x / DRAG_STEPS, y: y + by.y / DRAG_STEPS })
      await new Promise((resolve) => setTimeout(resolve, 32))
    }
    // Cleared before the closing events, so that a scroll the app asks for in answer to them does
    // not count as a jump under the finger.
    this.dragged = null
    this.send(node, 'topScrollEndDrag', event())
    if (node.props.pagingEnabled) {
      const { width } = this.frameOf(node)
      // With pages 400 wide, an offset of 230 rounds to page 1 and rests at 400, while 190 goes
      // back to 0. Pages are taken to lie side by side, hence y is 0.
      this.scrollTo(node, { x: Math.round(event().contentOffset.x / width) * width, y: 0 })
    }
    this.send(node, 'topMomentumScrollEnd', event())
  }

  /** Scrolls so far that the view inside can be seen. */
  reveal(area: ViewNode, inside: ViewNode): void {
    const [window, frame] = [this.frameOf(area), this.frameOf(inside)]
    const { x, y } = this.scrolled.get(area.tag) ?? { x: 0, y: 0 }
    // How far one edge sticks out, negative towards the start. In a window from 100 with room for
    // 400, a view at 480 of size 50 gives 30, one at 60 gives -40, and one that fits gives 0.
    const past = (start: number, size: number, from: number, room: number) =>
      start < from ? start - from : Math.max(0, start + size - from - room)
    const by = {
      x: past(frame.left, frame.width, window.left, window.width),
      y: past(frame.top, frame.height, window.top, window.height),
    }
    if (by.x || by.y) this.scrollTo(area, { x: x + by.x, y: y + by.y })
  }

  /**
   * For scrolls the app asks for, by command or by its `contentOffset` prop. Those made by a drag
   * call `scrollTo` directly and so are not reported.
   */
  private obeyScroll(node: ViewNode, place: Place): void {
    if (node.props.pagingEnabled && node.tag === this.dragged?.tag) this.report('A page jumps under the finger')
    this.scrollTo(node, place)
  }

  /**
   * Stores the clamped offset, asks for a layout and tells the app. The first child counts as the
   * content. By default the event is sent even if the offset stays the same, as at the end of a
   * list.
   */
  private scrollTo(node: ViewNode, { x, y }: Place, tells: 'always' | 'when it moves' = 'always'): void {
    const view = this.frameOf(node)
    const content = node.children[0] ? this.frameOf(node.children[0]) : view
    // Content 1000 high in a view of 600 can scroll to 400 at most. For content shorter than the
    // view the room is negative, and the outer `max` makes it 0.
    const within = (value: number, room: number) => Math.max(0, Math.min(value, room))
    const contentOffset = { x: within(x, content.width - view.width), y: within(y, content.height - view.height) }
    // `layOutNow` calls this for each scrolled view. Without the early return every layout would
    // ask for the next one, without end.
    if (tells === 'when it moves' && contentOffset.x === x && contentOffset.y === y) return
    this.scrolled.set(node.tag, contentOffset)
    this.layOutSoon()
    this.send(node, 'topScroll', {
      contentOffset,
      contentSize: { width: content.width, height: content.height },
      layoutMeasurement: { width: view.width, height: view.height },
      contentInset: { top: 0, left: 0, bottom: 0, right: 0 },
      zoomScale: 1,
      responderIgnoreScroll: true,
    })
  }

  /** The way in which the renderer talks to the system. */
  readonly manager = {
    createNode: (tag: number, viewName: string, _surface: number, props: object, handle: object): ViewNode => ({
      tag,
      viewName,
      props: { ...props },
      handle,
      children: [],
    }),
    cloneNode: (node: ViewNode): ViewNode => ({ ...node }),
    // The plain clones share the children array with their original. Those with new children start
    // an empty one, so that `appendChild` fills it without altering the tree still on screen.
    cloneNodeWithNewChildren: (node: ViewNode): ViewNode => ({ ...node, children: [] }),
    cloneNodeWithNewProps: (node: ViewNode, props: object): ViewNode => ({
      ...node,
      props: { ...node.props, ...props },
    }),
    cloneNodeWithNewChildrenAndProps: (node: ViewNode, props: object): ViewNode => ({
      ...node,
      props: { ...node.props, ...props },
      children: [],
    }),
    createChildSet: (): ViewNode[] => [],
    appendChild: (parent: ViewNode, child: ViewNode): ViewNode => {
      parent.children.push(child)
      return parent
    },
    appendChildToSet: (set: ViewNode[], child: ViewNode): void => void set.push(child),
    // The finished set replaces the surface's whole former tree. Nothing is shown until the layout
    // runs.
    completeRoot: (surface: number, set: ViewNode[]): void => {
      this.surfaces.set(surface, set)
      this.layOutSoon()
    },
    registerEventHandler: (handler: EventHandler): void => {
      this.handler = handler
    },
    dispatchCommand: (node: ViewNode, name: string, args: unknown[]): void => {
      const now = this.current.get(node.tag) ?? node
      // Commands run on a timer after the caller has finished, so a layout that was already due
      // comes first. The end of a list needs no measuring here, because `scrollTo` cuts the huge y
      // down to the last possible offset.
      setTimeout(() => {
        if (name === 'scrollTo') this.obeyScroll(now, { x: Number(args[0]), y: Number(args[1]) })
        else if (name === 'scrollToEnd') this.scrollTo(now, { x: 0, y: Number.MAX_VALUE })
        else this.commands(now, name, args)
      }, 0)
    },
    // Nothing is animated, so the completion callback is called at once; code that waits for it
    // would otherwise hang.
    configureNextLayoutAnimation: (_animation: unknown, done?: () => void): void => done?.(),
    findNodeAtPoint: (): void => undefined,
    findShadowNodeByTag_DEPRECATED: (): null => null,
    sendAccessibilityEvent: (): void => undefined,
    setIsJSResponder: (): void => undefined,
    setNativeProps: (node: ViewNode, props: object): void => {
      // Merged with earlier changes to the same view. At each later layout they are laid over the
      // props from the renderer, so they also hold after a new render.
      this.changes.set(node.tag, { ...this.changes.get(node.tag), ...props })
      this.layOutSoon()
    },
    ...PRIORITIES,
    unstable_getCurrentEventPriority: (): number => PRIORITIES.unstable_DefaultEventPriority,
    ...this.measures(),
  }

  /** The same again for views that code holds on to. */
  readonly document = {
    ...this.measures(),
    linkRootNode: (tag: number, handle: object) => ({ tag, handle }),
    // Unlike the lookups inside this class, these answer with the renderer's handles, not with
    // nodes.
    getParentNode: (node: ViewNode) => this.parents.get(node.tag)?.handle ?? null,
    getChildNodes: (node: ViewNode) => (this.current.get(node.tag) ?? node).children.map(({ handle }) => handle),
    getScrollPosition: () => [0, 0],
    setNativeProps: this.manager.setNativeProps,
    isConnected: (node: ViewNode) => this.current.has(node.tag),
  }

  /**
   * Shared by `manager` and `document`. The callback forms read the frames inside the timer, so a
   * layout that was due before the call has run by then, and a view that was just committed has
   * its place.
   */
  private measures() {
    return {
      measure: (node: ViewNode, done: (...frame: number[]) => void): void => {
        setTimeout(() => {
          const { x, y, width, height, left, top } = this.frameOf(node)
          done(x, y, width, height, left, top)
        }, 0)
      },
      measureInWindow: (node: ViewNode, done: (...frame: number[]) => void): void => {
        setTimeout(() => done(...this.rectangleOf(node)), 0)
      },
      measureLayout: (node: ViewNode, other: ViewNode, _fail: () => void, done: (...frame: number[]) => void): void => {
        setTimeout(() => {
          const [frame, from] = [this.frameOf(node), this.frameOf(other)]
          done(frame.left - from.left, frame.top - from.top, frame.width, frame.height)
        }, 0)
      },
      getBoundingClientRect: (node: ViewNode) => this.rectangleOf(node),
    }
  }

  private rectangleOf(node: ViewNode): [number, number, number, number] {
    const { left, top, width, height } = this.frameOf(node)
    return [left, top, width, height]
  }

  /**
   * However many commits, scrolls and changes come in one go, they lead to a single layout.
   */
  private layOutSoon(): void {
    if (this.layoutIsDue) return
    this.layoutIsDue = true
    setTimeout(() => {
      // Cleared before the layout, because scrolling during it must be able to ask for another.
      this.layoutIsDue = false
      this.layOutNow()
    }, 0)
  }

  private layOutNow(): void {
    // The former frames and nodes are held back for comparison, since the fields are overwritten
    // before the events go out.
    const before = this.frames
    const known = this.current
    // Copies the nodes, so the renderer's own trees in `surfaces` never take on the merged props.
    const withChanges = (node: ViewNode): ViewNode => ({
      ...node,
      props: { ...node.props, ...this.changes.get(node.tag) },
      children: node.children.map(withChanges),
    })
    this.shown = [...this.surfaces.values()].flat().map(withChanges)
    const { nodes } = this
    this.current = new Map(nodes.map((node) => [node.tag, node]))
    this.parents = new Map(nodes.flatMap((node) => node.children.map((child) => [child.tag, node])))
    this.frames = layOut(this.shown, this.size, INSETS, (tag) => this.scrolled.get(tag) ?? { x: 0, y: 0 })
    this.changed()
    for (const node of nodes) {
      const [was, is] = [before.get(node.tag), this.frameOf(node)]
      // Only place within the parent and size count; `left` and `top` are not compared. A view
      // that is new has no former frame and therefore always hears of its layout.
      if (was && was.x === is.x && was.y === is.y && was.width === is.width && was.height === is.height) continue
      const layout = { x: is.x, y: is.y, width: is.width, height: is.height }
      if (node.props.onLayout) this.send(node, 'topLayout', { layout })
      if (node.viewName === 'RNCSafeAreaProvider')
        this.send(node, 'topInsetsChange', { insets: INSETS, frame: { x: 0, y: 0, ...this.size } })
    }
    // A second pass, after the layout events. It corrects scroll offsets against the new sizes and
    // handles what depends on the former props.
    for (const node of nodes) {
      const was = known.get(node.tag)
      // What has become shorter, or has more room, can't stay scrolled as far.
      if (this.scrolled.has(node.tag)) this.scrollTo(node, this.scrolled.get(node.tag) as Place, 'when it moves')
      if (isModal(node) && !was) this.send(node, 'topShow', {})
      // Obeyed only when the prop differs from that of the last layout. A render that repeats { x:
      // 0, y: 300 } thus doesn't pull back a list that was scrolled on since, while a new scroll
      // view starts at its offset.
      const [offset, offsetBefore] = [node, was].map((of) => of?.props.contentOffset as Place | undefined)
      if (isScrollView(node) && offset && (offset.x !== offsetBefore?.x || offset.y !== offsetBefore.y))
        this.obeyScroll(node, offset)
    }
  }
}
