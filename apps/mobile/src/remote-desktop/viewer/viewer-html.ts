/*
 * Builds the viewer page as one HTML string that holds its styles, icons, controls and script. The
 * two colours become CSS variables that the styles refer to. The network limits and the public ICE
 * servers are written into the script as `viewerOptions`, ahead of the generated page code that
 * follows in the same script element.
 */
import { REMOTE_DESKTOP_ICE_SERVERS } from '../viewing/ice-servers'
import { REMOTE_DESKTOP_NETWORK } from '../viewing/network-limits'
import { DESKTOP_VIEWER_PAGE } from './page/desktop-viewer.page.generated'

const COLOR = /^#[0-9a-fA-F]{3,8}$/
/**
 * The colour goes into a style element unescaped, so anything but `#` and 3 to 8 hex digits
 * becomes transparent, even valid CSS such as `red`.
 */
const colorOr = (color: string) => (COLOR.test(color) ? color : 'transparent')

/**
 * `touch-action:none` keeps the browser from panning or zooming, which would cancel the page's
 * pointer events. With `transform-origin:0 0`, a translate followed by a scale puts the top left
 * corner exactly at the translated point, as PictureView reckons it. `#mouse-buttons` spans the
 * page but lets touches through; only its `.control` children take them. `[hidden]` needs
 * `!important` because `.control` sets `display:flex`.
 */
const STYLES = `
html,body{margin:0;height:100%;overflow:hidden;overscroll-behavior:none;background:var(--surface);touch-action:none}
#stage{position:absolute;inset:0;overflow:hidden;user-select:none;-webkit-user-select:none;-webkit-touch-callout:none;touch-action:none;cursor:default}
#bg{position:absolute;inset:0;overflow:hidden;opacity:.72}
#bg-canvas{width:100%;height:100%;filter:blur(16px);transform:scale(1.12)}
#image,#video{position:absolute;top:0;left:0;transform-origin:0 0;pointer-events:none;filter:drop-shadow(0 0 10px #00000029)}
#image{visibility:hidden}
#cursor{position:absolute;top:0;left:0;box-sizing:border-box;border:2px solid var(--foreground);border-radius:50%;pointer-events:none}
#cursor.drawn{border:0;border-radius:0}
#cursor-image{display:none;width:100%;height:100%}
#cursor.drawn #cursor-image{display:block}
#network-status{position:absolute;top:8px;right:12px;max-width:75%;font:12px/16px sans-serif;white-space:pre;text-align:right;font-variant-numeric:tabular-nums;color:var(--foreground);pointer-events:none}
#keyboard-input{position:fixed;bottom:0;left:0;width:1px;height:1px;padding:0;border:0;opacity:.01;font-size:16px;pointer-events:none;resize:none}
#mouse-buttons{position:absolute;inset:0;pointer-events:none;opacity:.85}
.control{position:absolute;display:flex;align-items:center;justify-content:center;width:56px;height:56px;padding:0;border:1px solid var(--foreground);border-radius:28px;background:var(--surface);color:var(--foreground);pointer-events:auto;touch-action:none;user-select:none;-webkit-user-select:none}
.control[aria-pressed=true]{background:var(--foreground);color:var(--surface)}
#mouse-left{left:calc(50% - 96px);bottom:16px}
#mouse-right{left:calc(50% + 40px);bottom:16px}
#mouse-wheel{right:12px;bottom:80px;height:120px;flex-direction:column;justify-content:space-between;box-sizing:border-box;padding:14px 0}
@media (max-height:400px){#mouse-wheel{bottom:12px}}
#float{right:12px;top:56px;width:44px;height:44px;opacity:.85}
[hidden]{display:none!important}`

const icon = (shapes: string) =>
  `<svg width="24" height="24" viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="1.75" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${shapes}</svg>`
const mouse = (half: string) =>
  icon(
    `<rect x="6" y="3" width="12" height="18" rx="6"/><path d="M12 3v7M6 10h12"/><path fill="currentColor" d="${half}"/>`,
  )
const chevron = (way: string) => icon(`<path d="${way}"/>`)
/**
 * createMouseButtons finds these buttons as `#mouse-` plus `left`, `right` or `wheel`, so the ids
 * must stay in step with it. `aria-pressed` also drives the inverted colours in STYLES.
 */
const CONTROLS = `<div id="mouse-buttons" hidden>
<button id="mouse-left" class="control" aria-pressed="false">${mouse('M12 3v7H6V9a6 6 0 0 1 6-6z')}</button>
<button id="mouse-right" class="control" aria-pressed="false">${mouse('M12 3v7h6V9a6 6 0 0 0-6-6z')}</button>
<button id="mouse-wheel" class="control" aria-pressed="false">${chevron('m6 15 6-6 6 6')}${chevron('M8 10h8M8 14h8')}${chevron('m6 9 6 6 6-6')}</button></div>
<button id="float" class="control" hidden>${icon('<path d="M21 10V6a2 2 0 0 0-2-2H5a2 2 0 0 0-2 2v10a2 2 0 0 0 2 2h4"/><rect x="12" y="13" width="10" height="7" rx="2"/>')}</button>`

/**
 * What isn't named here is refused: scripts and styles may be inline, images come from data: URLs
 * and media from blob: URLs. A fetch or WebSocket falls under `default-src 'none'` and is blocked,
 * so a new kind of resource needs its own entry.
 */
const POLICY = `default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:; media-src blob:`

/** The page that shows a computer's screen. It has no way to the net but the video that the app arranges for it. */
export function remoteDesktopViewerHtml(surface: string, foreground: string): string {
  // JSON text is also a valid script expression, so it can be assigned in the page without a parse
  // call.
  const options = JSON.stringify({ net: REMOTE_DESKTOP_NETWORK, iceServers: REMOTE_DESKTOP_ICE_SERVERS })
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width,initial-scale=1,maximum-scale=1,user-scalable=no">
<style>:root{--surface:${colorOr(surface)};--foreground:${colorOr(foreground)}}${STYLES}</style></head><body>
<div id="stage"><div id="bg" hidden><canvas id="bg-canvas" width="64" height="64"></canvas></div><video id="video" autoplay muted playsinline hidden></video><div id="network-status" hidden></div>
<img id="image" alt=""><div id="cursor" hidden><img id="cursor-image" alt=""></div></div>
${CONTROLS}<audio id="sound"></audio>
<textarea id="keyboard-input" aria-label="Keyboard" autocapitalize="off" autocomplete="off" autocorrect="off" spellcheck="false"></textarea>
<script>const viewerOptions=${options};${DESKTOP_VIEWER_PAGE}</script></body></html>`
}
