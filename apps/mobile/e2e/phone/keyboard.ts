import type { DeviceEvents } from './context'
import { NAVIGATION_BAR, type Screen } from './screen'
import { everyNode, isModal, type ViewNode } from './view-tree'

const isTextField = (node: ViewNode) => node.viewName === 'AndroidTextInput'

/** The system's keyboard: comes for the text field that has the focus, also for one in a page, and covers what is below. */
export class Keyboard {
  private readonly screen: () => Screen
  private readonly emit: DeviceEvents
  private readonly known = new Set<number>()
  /** Pages in which a text field has the focus. They get the keyboard when their view has the phone's focus too. */
  private readonly writablePages = new Set<number>()
  private focused: ViewNode | null = null
  private height = 0
  /** The window in front: the app's own, or that of a modal. */
  private window: ViewNode | undefined

  constructor(screen: () => Screen, emit: DeviceEvents) {
    this.screen = screen
    this.emit = emit
  }

  get isUp(): boolean {
    return this.height > 0
  }

  /** Where it begins, or where the screen ends. */
  get top(): number {
    const { height } = this.screen().size
    return this.isUp ? height - this.height - NAVIGATION_BAR : height
  }

  focus(view: ViewNode): void {
    if (this.focused?.tag !== view.tag) {
      this.leave()
      this.focused = view
      this.screen().send(view, 'topFocus', {})
    }
    this.comeOrGo()
  }

  blur(view: { tag: number }): void {
    if (this.focused?.tag !== view.tag) return
    this.leave()
    this.comeOrGo()
  }

  setPageWritable(view: { tag: number }, isWritable: boolean): void {
    if (isWritable) this.writablePages.add(view.tag)
    else this.writablePages.delete(view.tag)
    this.comeOrGo()
  }

  /** Fields that want the focus get it when they come; the keyboard goes with the field that it came for. */
  follow(nodes: readonly ViewNode[]): void {
    const present = new Set(nodes.map(({ tag }) => tag))
    if (this.focused && !present.has(this.focused.tag)) {
      this.focused = null
      this.comeOrGo()
    }
    const window = nodes.findLast(isModal)
    if (window && window.tag !== this.window?.tag && !this.isFocusIn(window)) this.hide()
    this.window = window
    for (const node of nodes.filter(isTextField)) {
      if (this.known.has(node.tag)) continue
      this.known.add(node.tag)
      if (node.props.autoFocus) this.focus(node)
    }
  }

  hide(): void {
    if (!this.isUp) return
    this.height = 0
    this.tell('keyboardDidHide')
  }

  /** The phone was turned: a lying one has a lower keyboard. */
  fit(): void {
    if (this.isUp) this.show()
  }

  private isFocusIn(window: ViewNode): boolean {
    return [...everyNode([window])].some(({ tag }) => tag === this.focused?.tag)
  }

  private comeOrGo(): void {
    const wanted = this.focused && (isTextField(this.focused) || this.writablePages.has(this.focused.tag))
    if (!wanted) this.hide()
    else if (!this.isUp) this.show()
  }

  private show(): void {
    const { width, height } = this.screen().size
    this.height = width < height ? 300 : 180
    this.tell('keyboardDidShow')
  }

  private leave(): void {
    const left = this.focused
    this.focused = null
    if (left) this.screen().send(left, 'topBlur', {})
  }

  private tell(event: string): void {
    const { width } = this.screen().size
    const endCoordinates = { screenX: 0, screenY: this.top, width, height: this.height }
    this.emit(event, { duration: 0, easing: 'keyboard', endCoordinates })
  }
}
