/*
 * Lists the example plugins of the showcase, each as a manifest, the files beside it and a begin
 * function that returns its hooks. Mails and cards are answered from fixed data, and card actions
 * that would need a service throw. A card id arrives as one text that holds both session and call,
 * and the hooks read the call back out of it to choose what to show. The plugin ids are also
 * written in seed-showcase.ts, as owners of cards and in the keys of stored accounts, so an id
 * must change in both places.
 */
import type { OpenRecord } from 'tamber-shared/records'
import type { BeginPlugin } from '../../plugins/program.ts'
import { MAIL_DRAFT_BLOCKS, MAIL_HOST, VISUAL_MAIL_DRAFT_CALL_ID, visualMail } from '../mails.ts'
import { prCardBlocks } from '../pr-cards.ts'
import { beginPreviewPlugin, PREVIEW_FIXTURE_PLUGIN } from './preview-plugin.ts'
import { SETTINGS_PAGE } from './settings-page.ts'

export interface DemoPlugin {
  manifest: OpenRecord & { id: string }
  /** Beside the manifest. */
  files: Record<string, string>
  begin: BeginPlugin
}

/**
 * Draws one stroked path on a rounded square of 48 by 48, so path coordinates must stay within 0
 * to 48 to be seen. Both arguments go into the markup unescaped and must hold no double quotes.
 */
const icon = (colour: string, path: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48"><rect width="48" height="48" rx="12" fill="${colour}"/><path d="${path}" fill="none" stroke="#fff" stroke-width="4" stroke-linecap="round" stroke-linejoin="round"/></svg>`

/**
 * Spreads `more` last and only one level deep, so a given `tools` or `setup` replaces the default
 * whole instead of being merged with it. The search plugin relies on this to swap the empty
 * `requires` for its own.
 */
const manifest = (id: string, name: string, description: string, more: OpenRecord = {}) => ({
  ...{ schemaVersion: 3, minZephynVersion: '0.1.122-beta', id, version: '1.0.0', name, description },
  ...{ author: 'Zephyn Demo', command: id, tools: [], node: { entry: 'program.ts' }, setup: { requires: [] } },
  ...more,
})
const tools = (...names: string[]) => names.map((name) => ({ name, description: 'Example capability' }))
/**
 * Takes the second element of a JSON pair of session id and call id:
 * '["ui-mock-pull-requests","pr-card-ask"]' gives 'pr-card-ask'. Text that is not JSON throws
 * here.
 */
const callOf = (cardId: string) => String((JSON.parse(cardId) as unknown[])[1])

/** There is no service behind the examples, and nothing is made up. */
const refuse = (): never => {
  // The return type `never` lets this function serve both as a whole `act` hook and as the right
  // side of an `||`.
  throw new Error('SERVICE_UNAVAILABLE')
}

const PANEL = `<!doctype html><html lang="en"><title>Image studio</title>
<style>body{font:16px/1.5 system-ui;margin:24px;background:var(--zephyn-background);color:var(--zephyn-text)}</style>
<h1>Image studio</h1><p>Twelve pictures are ready to view.</p><script type="module">window.zephyn.ready()</script></html>`

export const DEMO_PLUGINS: readonly DemoPlugin[] = [
  {
    manifest: manifest('image-studio', 'Image studio', 'Draws, edits and animates pictures', {
      tools: tools(
        ...['demo_generate_image', 'demo_edit_image', 'demo_remove_background', 'demo_upscale_image'],
        ...['demo_generate_video', 'demo_animate_image'],
      ),
    }),
    files: { 'icon.svg': icon('#7a4fc0', 'M10 34l10-12 8 9 5-6 7 9'), 'pages/panel/index.html': PANEL },
    // No hooks at all: this plugin shows up through its manifest and files alone.
    begin: () => ({}),
  },
  {
    manifest: manifest('google-gmail', 'Mail', 'Reads mails, and drafts them for you to send', {
      ...{ card: {}, mailReader: { tool: 'read_mail', hosts: [MAIL_HOST] } },
      tools: tools('read_mail', 'draft_mail'),
    }),
    files: { 'icon.svg': icon('#c0563f', 'M9 15h30v20H9zl15 12 15-12') },
    begin: () => ({
      // Works in two steps and ignores the tool name. Until `opened` is exactly true it only says
      // whether the address belongs to a known mail, with empty text. Once opened, it gives the
      // message and its body, or the code MAIL_READ_FAILED as data instead of a throw.
      tool(_name, { url, opened }) {
        const message = visualMail(String(url))
        if (opened !== true) return { text: '', structured: { supported: message !== null } }
        const structured = message ? { message, providerId: 'visual-mail' } : { error: 'MAIL_READ_FAILED' }
        return { text: String(message?.bodyText ?? ''), structured: { supported: true, ...structured } }
      },
      // Only the one draft call has blocks; any other call of this plugin gives null.
      card: (cardId) => (callOf(cardId) === VISUAL_MAIL_DRAFT_CALL_ID ? MAIL_DRAFT_BLOCKS : null),
      // An id such as 'mail:change:x' passes and nothing is done with it here; any other id falls
      // through to refuse() and throws. `void` drops the boolean, so the hook returns nothing.
      act: (_cardId, actionId) => void (actionId.startsWith('mail:change:') || refuse()),
    }),
  },
  {
    manifest: manifest('zephyn-github', 'GitHub', 'Opens pull requests and follows them', {
      ...{ card: {}, tools: tools('open_pull_request') },
    }),
    files: { 'icon.svg': icon('#26332b', 'M16 12v24M16 20c0 8 16 4 16 12v4') },
    // The card depends on the call id alone, and each of its actions throws SERVICE_UNAVAILABLE.
    begin: () => ({ card: (cardId) => prCardBlocks(callOf(cardId)), act: refuse }),
  },
  {
    manifest: manifest('search', 'Web search', 'Looks things up for your tasks', {
      tools: tools('demo_search'),
      network: {
        hosts: ['search.example'],
        secrets: [
          {
            key: 'brave',
            source: 'user',
            label: 'Brave API key',
            description: 'Create an API key in the service console.',
          },
          {
            key: 'tavily',
            source: 'user',
            label: 'Tavily API key',
            description: 'Create an API key in the service console.',
          },
        ],
      },
      setup: { requires: [{ anyOf: ['secret:brave', 'secret:tavily'] }] },
    }),
    files: { 'icon.svg': icon('#2b6cb0', 'M21 12a9 9 0 1 0 .1 0M28 28l9 9') },
    begin: () => ({}),
  },
  {
    manifest: manifest('qa-settings', 'Settings Playground', 'Original plugin settings on your computer', {
      ...{ settingsHtml: 'settings/settings.html', tools: tools('search_documents') },
      network: { hosts: ['documents.example'], secrets: [{ key: 'key', source: 'user', label: 'Key' }] },
    }),
    files: { 'icon.svg': icon('#4a7a55', 'M12 16h24M12 32h24M20 12v8M30 28v8'), ...SETTINGS_PAGE },
    // A value of nothing but spaces counts as empty and is turned down: '  ' gives false, ' a '
    // gives true.
    begin: () => ({ accept: (_name, value) => String(value).trim() !== '' }),
  },
  {
    manifest: manifest(PREVIEW_FIXTURE_PLUGIN, 'Preview QA', 'Shows pages of its computer on the phone', { card: {} }),
    files: { 'icon.svg': icon('#8a6d3b', 'M8 14h32v20H8zM18 40h12') },
    begin: beginPreviewPlugin,
  },
]
