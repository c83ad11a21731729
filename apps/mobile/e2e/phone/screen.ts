import { layOut, type Size } from './layout'
import { everyNode, type Frame, type ViewNode } from './view-tree'

type EventHandler = (handle: object, type: string, payload: Record<string, unknown>) => void
type Place = { x: number; y: number }

const NOWHERE: Frame = { x: 0, y: 0, left: 0, top: 0, width: 0, height: 0 }
const INSETS = { top: 24, bottom: 16, left: 0, right: 0 }
const PRIORITIES = {
  unstable_DiscreteEventPriority: 2,
  unstable_ContinuousEventPriority: 8,
  unstable_DefaultEventPriority: 32,
  unstable_IdleEventPriority: 268435456,
}

/** What stands on the phone's screen: takes the views from the app, lays them out, and tells the app what happens to them. */
export class Screen {
  readonly size: Size
  private readonly surfaces = new Map<number, readonly ViewNode[]>()
  private readonly scrolled = new Map<number, Place>()
  private readonly commands: (node: ViewNode, name: string, args: unknown[]) => void
  private readonly changed: () => void
  private frames = new Map<number, Frame>()
  private parents = new Map<number, ViewNode>()
  private current = new Map<number, ViewNode>()
  private handler: EventHandler = () => undefined
  private layoutIsDue = false

  constructor(size: Size, commands: Screen['commands'], changed: () => void) {
    this.size = size
    this.commands = commands
    this.changed = changed
  }

  get nodes(): readonly ViewNode[] {
    return [...everyNode([...this.surfaces.values()].flat())]
  }

  frameOf(node: { tag: number }): Frame {
    return this.frames.get(node.tag) ?? NOWHERE
  }

  send(node: { tag: number }, type: string, payload: Record<string, unknown>): void {
    const now = this.current.get(node.tag)
    if (now) this.handler(now.handle, type, { target: now.tag, ...payload })
  }

  scrollTo(node: ViewNode, { x, y }: Place): void {
    const view = this.frameOf(node)
    const content = node.children[0] ? this.frameOf(node.children[0]) : view
    const within = (value: number, room: number) => Math.max(0, Math.min(value, room))
    const contentOffset = { x: within(x, content.width - view.width), y: within(y, content.height - view.height) }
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
    completeRoot: (surface: number, set: ViewNode[]): void => {
      this.surfaces.set(surface, set)
      this.layOutSoon()
    },
    registerEventHandler: (handler: EventHandler): void => {
      this.handler = handler
    },
    dispatchCommand: (node: ViewNode, name: string, args: unknown[]): void => {
      const now = this.current.get(node.tag) ?? node
      setTimeout(() => {
        if (name === 'scrollTo') this.scrollTo(now, { x: Number(args[0]), y: Number(args[1]) })
        else if (name === 'scrollToEnd') this.scrollTo(now, { x: 0, y: Number.MAX_VALUE })
        else this.commands(now, name, args)
      }, 0)
    },
    configureNextLayoutAnimation: (_animation: unknown, done?: () => void): void => done?.(),
    findNodeAtPoint: (): void => undefined,
    findShadowNodeByTag_DEPRECATED: (): null => null,
    sendAccessibilityEvent: (): void => undefined,
    setIsJSResponder: (): void => undefined,
    setNativeProps: (): void => undefined,
    ...PRIORITIES,
    unstable_getCurrentEventPriority: (): number => PRIORITIES.unstable_DefaultEventPriority,
    ...this.measures(),
  }

  /** The same again for views that code holds on to. */
  readonly document = {
    ...this.measures(),
    linkRootNode: (tag: number, handle: object) => ({ tag, handle }),
    getParentNode: (node: ViewNode) => this.parents.get(node.tag)?.handle ?? null,
    getChildNodes: (node: ViewNode) => (this.current.get(node.tag) ?? node).children.map(({ handle }) => handle),
    getScrollPosition: () => [0, 0],
    isConnected: (node: ViewNode) => this.current.has(node.tag),
  }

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

  private layOutSoon(): void {
    if (this.layoutIsDue) return
    this.layoutIsDue = true
    setTimeout(() => {
      this.layoutIsDue = false
      this.layOutNow()
    }, 0)
  }

  private layOutNow(): void {
    const before = this.frames
    const { nodes } = this
    this.current = new Map(nodes.map((node) => [node.tag, node]))
    this.parents = new Map(nodes.flatMap((node) => node.children.map((child) => [child.tag, node])))
    this.frames = layOut(
      [...this.surfaces.values()].flat(),
      this.size,
      (tag) => this.scrolled.get(tag) ?? { x: 0, y: 0 },
    )
    this.changed()
    for (const node of nodes) {
      const [was, is] = [before.get(node.tag), this.frameOf(node)]
      if (was && was.x === is.x && was.y === is.y && was.width === is.width && was.height === is.height) continue
      const layout = { x: is.x, y: is.y, width: is.width, height: is.height }
      if (node.props.onLayout) this.send(node, 'topLayout', { layout })
      if (node.viewName === 'RNCSafeAreaProvider')
        this.send(node, 'topInsetsChange', { insets: INSETS, frame: { x: 0, y: 0, ...this.size } })
    }
  }
}
