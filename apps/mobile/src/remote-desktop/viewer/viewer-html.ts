import { REMOTE_DESKTOP_ICE_SERVERS } from '../viewing/ice-servers'
import { REMOTE_DESKTOP_NETWORK } from '../viewing/network-limits'
import { DESKTOP_VIEWER_PAGE } from './page/desktop-viewer.page.generated'

const COLOR = /^#[0-9a-fA-F]{3,8}$/
const colorOr = (color: string) => (COLOR.test(color) ? color : 'transparent')

const STYLES = `
html,body{margin:0;height:100%;overflow:hidden;overscroll-behavior:none;background:var(--surface);touch-action:none}
#stage{position:absolute;inset:0;overflow:hidden;user-select:none;-webkit-user-select:none;-webkit-touch-callout:none;touch-action:none;cursor:default}
#image,#video{position:absolute;top:0;left:0;transform-origin:0 0;pointer-events:none;filter:drop-shadow(0 0 10px #00000029)}
#image{visibility:hidden}
#cursor{position:absolute;top:0;left:0;box-sizing:border-box;border:2px solid var(--foreground);border-radius:50%;pointer-events:none}
#cursor.drawn{border:0;border-radius:0}
#cursor-image{display:none;width:100%;height:100%}
#cursor.drawn #cursor-image{display:block}
#network-status{position:absolute;top:8px;right:12px;max-width:75%;font:12px/16px sans-serif;white-space:pre;text-align:right;font-variant-numeric:tabular-nums;color:var(--foreground);pointer-events:none}
#keyboard-input{position:fixed;bottom:0;left:0;width:1px;height:1px;padding:0;border:0;opacity:.01;font-size:16px;pointer-events:none;resize:none}
[hidden]{display:none!important}`

const POLICY = `default-src 'none'; script-src 'unsafe-inline'; style-src 'unsafe-inline'; img-src data:; media-src blob:`

/** The page that shows a computer's screen. It has no way to the net but the video that the app arranges for it. */
export function remoteDesktopViewerHtml(surface: string, foreground: string): string {
  const options = JSON.stringify({ net: REMOTE_DESKTOP_NETWORK, iceServers: REMOTE_DESKTOP_ICE_SERVERS })
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<meta name="viewport" content="width=device-width,initial-scale=1,maximum-scale=1,user-scalable=no">
<style>:root{--surface:${colorOr(surface)};--foreground:${colorOr(foreground)}}${STYLES}</style></head><body>
<div id="stage"><video id="video" autoplay muted playsinline hidden></video><div id="network-status" hidden></div>
<img id="image" alt=""><div id="cursor" hidden><img id="cursor-image" alt=""></div></div>
<textarea id="keyboard-input" aria-label="Keyboard" autocapitalize="off" autocomplete="off" autocorrect="off" spellcheck="false"></textarea>
<script>const viewerOptions=${options};${DESKTOP_VIEWER_PAGE}</script></body></html>`
}
