/*
 * Writes the page of the composer's text field as one string: styles, an empty editable element,
 * the settings as JSON and the script that runs it all. The script reads the settings back from
 * the page and turns their colours and font into the CSS variables that the styles use. The
 * padding around the text is no setting: it follows from the platform and is fixed when the module
 * loads.
 */
import { deviceInfo } from '@/platform/device/device-info'
import { CLOSED_PAGE_POLICY } from '../../rich-text/pages/page-colors'
import { COMPOSER_TEXT_HORIZONTAL_PADDING, composerTextPaddingForPlatform } from './composer-text-metrics'
import type { EditorConfig } from './editor-messages'
import { COMPOSER_EDITOR_PAGE } from './page/composer-editor.page.generated'

/**
 * On iOS this gives 3 + 3 = 6 above and 3 - 3 = 0 below, elsewhere 3 and 3. The sum is 6 either
 * way, so the field is equally high on each platform.
 */
const { top, bottom } = composerTextPaddingForPlatform(deviceInfo.platform)

const STYLES = `
html, body { height: 100%; margin: 0; background: transparent }
body { overflow: hidden auto; cursor: text; scrollbar-width: none; font: var(--size)/var(--line) var(--family) }
#editor {
  position: relative; box-sizing: border-box; padding: ${top}px ${COMPOSER_TEXT_HORIZONTAL_PADDING}px ${bottom}px;
  outline: none; unicode-bidi: plaintext; text-align: start; white-space: pre-wrap; overflow-wrap: anywhere; color: var(--text); caret-color: var(--caret)
}
#editor.blank::before {
  content: attr(data-placeholder); position: absolute; inset: ${top}px ${COMPOSER_TEXT_HORIZONTAL_PADDING}px auto;
  overflow: hidden; text-overflow: ellipsis; white-space: nowrap; color: var(--placeholder); pointer-events: none
}
.piece {
  display: inline-block; box-sizing: border-box; max-width: 100%; padding: 0 6px; border-radius: 6px; vertical-align: bottom;
  overflow: hidden; text-overflow: ellipsis; white-space: nowrap; background: var(--chip); color: var(--chipText); user-select: all
}
.piece.mention, .piece.session-link { color: var(--accent) }
::selection { background: color-mix(in srgb, var(--caret) 28%, transparent) }`

/** The page that holds the text: nothing enters it but this program, and what it is told as text. */
export function buildComposerRichInputHtml(config: EditorConfig): string {
  // A closing script tag within a placeholder would end the config element early. In JSON a `<`
  // can stand only inside a string, where the escape reads back as the same character.
  const settings = JSON.stringify(config).replaceAll('<', '\\u003c')
  return `<!doctype html><html><head><meta charset="utf-8">${CLOSED_PAGE_POLICY}
<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=1">
<style>${STYLES}</style></head><body>
<div id="editor" class="blank" contenteditable="true" role="textbox" aria-multiline="true" spellcheck="true"></div>
<script type="application/json" id="config">${settings}</script>
<script>${COMPOSER_EDITOR_PAGE}</script></body></html>`
}
