/*
 * Carries out what a phone does with a plugin's pages: opening them, reading their files in
 * pieces, polling, and passing requests and answers on. The action id picks the step and the
 * resource id names the plugin. Opening hands out a page id, and later steps such as asset, poll
 * and fetch must send it back. Page state lives in plugins.pages, and calls to the plugin's
 * program go through plugins.call.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteActionInvokeRequest } from 'tamber-shared/remote-resource-requests'
import { text, wholeNumber } from '../channels/arguments.ts'
import type { Desktop } from '../desktop.ts'
import { mimeTypeOf } from '../media-files.ts'
import { unknownId } from '../refusal.ts'
import type { OpenPage } from './open-pages.ts'

/**
 * A multiple of 3, since base64 turns 3 bytes into 4 characters: a whole piece becomes 65,536
 * characters. With another size, pieces joined as text would have padding in the middle.
 */
const PIECE_BYTES = 49_152
/** A piece of a file, as phones read it: whole pieces carry no padding. */
export function pieceOf(bytes: Uint8Array, path: string, offset: number): OpenRecord {
  return {
    mime: mimeTypeOf(path),
    base64: encodeBase64(bytes.subarray(offset, offset + PIECE_BYTES)),
  }
}

/** The folder of a page and the files in it, as a phone is told of them. */
export function filesBelow({ plugins }: Desktop, instanceKey: string, folder: string): OpenRecord[] {
  // The slash keeps out folders that merely begin with the same name.
  const paths = plugins.paths(instanceKey).filter((path) => path.startsWith(`${folder}/`))
  // Paths are told relative to the folder: "pages/panel/index.html" becomes "index.html" for the
  // folder "pages/panel".
  return paths.map((path) => ({
    ...{ path: path.slice(folder.length + 1), mime: mimeTypeOf(path) },
    size: plugins.file(instanceKey, path).length,
  }))
}

/** Answers what pages and cards of plugins do. Undefined for an action that is about something else. */
export async function answerPluginPage(
  desktop: Desktop,
  { resourceRef, actionId, input = {} }: RemoteActionInvokeRequest,
): Promise<OpenRecord | undefined> {
  const { plugins } = desktop
  const instanceKey = resourceRef?.id ?? ''
  // The result key is left out when there is no result, so null and undefined mean different
  // things to the phone.
  const done = (result?: unknown): OpenRecord => ({ effects: [], ...(result !== undefined && { result }) })
  // Looked up only when a step needs it, because opening steps have no page id yet.
  const page = (): OpenPage => plugins.pages.find(input.pageId, instanceKey)

  if (actionId === 'open-interaction') {
    plugins.find(instanceKey)
    return done({ pageId: plugins.pages.open(instanceKey, null).pageId })
  }
  if (actionId.startsWith('open:')) {
    const surface = actionId.slice('open:'.length)
    const files = filesBelow(desktop, instanceKey, `pages/${surface}`)
    // A surface without files counts as unknown, and no page is registered for it.
    if (files.length === 0) throw unknownId('page')
    const { pageId } = plugins.pages.open(instanceKey, surface)
    return done({ pageId, pluginId: instanceKey, entry: 'index.html', surface, files })
  }
  switch (actionId) {
    case 'asset': {
      const path = text(input.path, 'path')
      const bytes = plugins.file(instanceKey, `pages/${page().surface}/${path}`)
      return done(pieceOf(bytes, path, wholeNumber(input.offset, 'offset', 0, bytes.length)))
    }
    case 'poll': {
      // Without a number from the phone, after is 0 and every event kept for the page comes.
      const news = plugins.pages.poll(page(), wholeNumber(input.after ?? 0, 'after', 0, Number.MAX_SAFE_INTEGER))
      return done({ ...news, unreadAt: plugins.find(instanceKey).unreadAt ?? null })
    }
    case 'fetch': {
      const wanted = { path: text(input.path, 'path'), method: String(input.method ?? 'GET'), body: input.body }
      // An answer of undefined becomes null, so that the phone still finds a result key.
      return done((await plugins.call(instanceKey, 'request', wanted, page().pageId)) ?? null)
    }
    case 'post':
      await plugins.call(instanceKey, 'post', text(input.channel, 'channel'), input.data, page().pageId)
      return done()
    case 'answer':
      // Anything but a plain true counts as a no.
      plugins.pages.answer(page(), input.confirmId, input.confirmed === true)
      return done()
    case 'answer-directory':
      // No path means null, the same value that an expired question gives.
      plugins.pages.answer(page(), input.requestId, input.path ?? null)
      return done()
    case 'answer-model-picker':
      plugins.pages.answer(page(), input.requestId, input.route ?? null)
      return done()
    case 'intent:ack':
      plugins.pages.answer(page(), input.intentId, true)
      return done()
    case 'seen':
      // Clears the mark that puts the unread badge on the plugin's row.
      plugins.change(instanceKey, { unreadAt: undefined })
      return done()
    case 'suspend':
      return done()
    case 'close':
      plugins.pages.close(input.pageId)
      return done()
    default:
      // Leaves the action to the caller, who can tell undefined from the empty record of a handled
      // one.
      return undefined
  }
}
