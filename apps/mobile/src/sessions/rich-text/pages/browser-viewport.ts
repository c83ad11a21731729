/**
 * Works out which part of an embedded page stays usable and builds the scripts that tell the page.
 * browserViewport limits the insets to the frame and adds the keyboard, and browserViewportScript
 * puts the outcome into a script that publishes it and updates it on page events.
 * browserViewportScrollScript only stores a scroll offset and sends an event. The two scripts meet
 * in the page through a registered symbol and that event's name, so these must stay the same in
 * both.
 */
export interface Insets {
  top: number
  bottom: number
  left: number
  right: number
}

export interface Frame {
  x: number
  y: number
  width: number
  height: number
}

/** The part of an embedded page that no bar and no keyboard covers. */
export interface BrowserViewport {
  width: number
  height: number
  controls: Insets
  insets: Insets
  availableWidth: number
  availableHeight: number
}

const clamp = (value: number, max: number) => Math.min(Math.max(0, value), max)

export function browserViewport(frame: Frame, insets: Insets, keyboard?: Frame | null): BrowserViewport {
  const { width, height } = frame
  // Each inset lies between 0 and the frame's size. Two opposite ones can still add up to more,
  // which is why the available sizes below stop at 0.
  const controls = {
    top: clamp(insets.top, height),
    bottom: clamp(insets.bottom, height),
    left: clamp(insets.left, width),
    right: clamp(insets.right, width),
  }
  // Counts from the keyboard's top edge to the frame's bottom: a frame at y 100 with height 700
  // and a keyboard at y 600 give 200. Frame and keyboard must use the same coordinates.
  const covered = keyboard && overlaps(frame, keyboard) ? clamp(frame.y + height - keyboard.y, height) : 0
  // The keyboard covers the bottom bar too, so the larger value counts and not the sum: 34 and 200
  // give 200. The controls keep their 34.
  const bottom = Math.max(controls.bottom, covered)
  return {
    width,
    height,
    controls,
    insets: { ...controls, bottom },
    availableWidth: Math.max(0, width - controls.left - controls.right),
    availableHeight: Math.max(0, height - controls.top - bottom),
  }
}

/**
 * Frames that only touch do not overlap, and a keyboard without width or height covers nothing.
 */
const overlaps = (one: Frame, other: Frame) =>
  other.width > 0 &&
  other.height > 0 &&
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height

/** Tells a page its usable area: style variables, a global and an event. Injected again, it takes its own place. */
export function browserViewportScript(viewport: BrowserViewport): string {
  // The cleanup of an earlier injection runs first, or its listeners would go on publishing old
  // values. Lengths are divided by the zoom, so 400 at a scale of 2 becomes 200px, and are
  // published only when one has changed. Events within one frame lead to a single update. Until a
  // scroll offset is stored, minus the control insets stands in, so a top inset equal to the top
  // control gives an available top of 0. The body gets the Canvas colour only if it and the root
  // are both clear. Backslashes are doubled because this is a template string.
  return `(function () {
  var cleanupKey = Symbol.for('zephyn.browserViewport.cleanup')
  var offsetKey = Symbol.for('zephyn.browserViewport.offset')
  var canvasKey = Symbol.for('zephyn.browserViewport.canvas')
  var viewport = ${JSON.stringify(viewport)}
  if (window[cleanupKey]) window[cleanupKey]()
  var published = ''
  var frame = 0
  function publish() {
    var root = document.documentElement
    if (!root) return
    var scale = (window.visualViewport && window.visualViewport.scale) || 1
    function css(length) { return Math.round((length / scale) * 1000) / 1000 }
    function sides(insets) {
      return Object.freeze({
        top: css(insets.top), right: css(insets.right), bottom: css(insets.bottom), left: css(insets.left)
      })
    }
    var offset = window[offsetKey] || { x: -viewport.controls.left, y: -viewport.controls.top }
    var value = Object.freeze({
      version: 1,
      width: css(viewport.width),
      height: css(viewport.height),
      controls: sides(viewport.controls),
      insets: sides(viewport.insets),
      availableTop: css(offset.y + viewport.insets.top),
      availableLeft: css(offset.x + viewport.insets.left),
      availableWidth: css(viewport.availableWidth),
      availableHeight: css(viewport.availableHeight)
    })
    var text = JSON.stringify(value)
    if (text === published) return
    published = text
    function set(name, length) { root.style.setProperty('--zephyn-' + name, length + 'px') }
    set('viewport-width', value.width)
    set('viewport-height', value.height)
    set('available-width', value.availableWidth)
    set('available-height', value.availableHeight)
    set('available-top', value.availableTop)
    set('available-left', value.availableLeft)
    ;['top', 'right', 'bottom', 'left'].forEach(function (side) {
      set('controls-' + side, value.controls[side])
      set('inset-' + side, value.insets[side])
    })
    try {
      Object.defineProperty(window, 'zephynViewport', { value: value, configurable: true })
    } catch (error) {}
    window.dispatchEvent(new CustomEvent('zephynviewportchange', { detail: value }))
  }
  function isClear(style) {
    var color = style.backgroundColor
    var alpha = /^[a-z]+\\((?:[^/]*\\/|[^,]*,[^,]*,[^,]*,)\\s*([0-9.]+)%?\\s*\\)$/i.exec(color)
    return (color === 'transparent' || (alpha && Number(alpha[1]) === 0)) && style.backgroundImage === 'none'
  }
  function paintCanvas() {
    var body = document.body
    if (!body || body[canvasKey]) return
    if (!isClear(getComputedStyle(document.documentElement)) || !isClear(getComputedStyle(body))) return
    body.style.backgroundColor = 'Canvas'
    body[canvasKey] = true
  }
  function update() {
    frame = 0
    paintCanvas()
    publish()
  }
  function schedule() { if (!frame) frame = requestAnimationFrame(update) }
  var sources = [
    [window, 'resize'], [window, 'pageshow'], [window, 'zephyn:viewport-scroll'],
    [document, 'DOMContentLoaded'], [window.visualViewport, 'resize']
  ].filter(function (source) { return source[0] })
  sources.forEach(function (source) { source[0].addEventListener(source[1], schedule) })
  window[cleanupKey] = function () {
    if (frame) cancelAnimationFrame(frame)
    sources.forEach(function (source) { source[0].removeEventListener(source[1], schedule) })
  }
  update()
})()
true`
}

/** Tells a page how far the view around it has scrolled. */
export function browserViewportScrollScript(x: number, y: number): string {
  // NaN or an infinite value gives a script that changes nothing, so the page keeps its last
  // offset.
  if (!Number.isFinite(x) || !Number.isFinite(y)) return 'true'
  // An offset of 30 and a top inset of 50 give an available top of 80 before the zoom is taken
  // out. The stored offset outlasts a new injection of the viewport script, which reads it at its
  // first update.
  return `window[Symbol.for('zephyn.browserViewport.offset')] = { x: ${x}, y: ${y} }
window.dispatchEvent(new Event('zephyn:viewport-scroll'))
true`
}
