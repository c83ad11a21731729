/*
 * Recognises swipes inside a page and reads them in the app. The script remembers where a touch by
 * one finger began, measures the way when it ends and posts a JSON message; the parser turns that
 * message back into a direction. A swipe to the right leads to the previous page.
 */
import { asRecord, parseJson, readOneOf } from '@/lib/read-record'

/** A swipe across a page, to the page before or behind it. */
export type MarkdownPageSwipe = 'previous' | 'next'

/**
 * Least way across, in CSS pixels. It must also be twice the way up or down: 80 across with 30
 * down counts, with 50 down it does not.
 */
const MIN_DISTANCE = 64

/** Tells the app of swipes, but not of those that select text or scroll something sideways. */
export const MARKDOWN_PAGE_SWIPE_SCRIPT = `(function () {
  var start = null
  function scrollsSideways(element) {
    for (; element && element !== document.body; element = element.parentElement) {
      if (element.scrollWidth > element.clientWidth && /auto|scroll/.test(getComputedStyle(element).overflowX)) return true
    }
    return false
  }
  document.addEventListener('touchstart', function (event) {
    var touch = event.touches[0]
    start = event.touches.length === 1 && !scrollsSideways(event.target) ? { x: touch.clientX, y: touch.clientY } : null
  }, { passive: true })
  document.addEventListener('touchend', function (event) {
    if (!start || !window.hostPage || String(getSelection())) return
    var touch = event.changedTouches[0]
    var x = touch.clientX - start.x
    var y = touch.clientY - start.y
    start = null
    if (Math.abs(x) < ${MIN_DISTANCE} || Math.abs(x) < 2 * Math.abs(y)) return
    window.hostPage.post(JSON.stringify({ type: 'page-swipe', to: x > 0 ? 'previous' : 'next' }))
  }, { passive: true })
})()
true`

/**
 * Null for a message of another type, so a caller can tell the page's other messages apart.
 */
export function parseMarkdownPageSwipe(message: string): MarkdownPageSwipe | null {
  const record = asRecord(parseJson(message))
  return record?.type === 'page-swipe' ? readOneOf(record.to, ['previous', 'next']) : null
}
