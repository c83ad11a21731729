/*
 * Shows a mail from a link by finding an installed plugin that can read its address and calling
 * that plugin's tool. The id of the resource is itself JSON, an array of session id, address and
 * whether the mail was opened.
 */
import { mailReaderMatches, parseMailReader } from 'tamber-shared/mail/mail-reader'
import { parseJson } from 'tamber-shared/read-record'
import { invalidRequest } from '../refusal.ts'
import type { CreateCollection } from './collection.ts'

/** Mails behind links of a conversation, read by the plugin that knows their address. */
export const createMailMessages: CreateCollection = ({ plugins }) => {
  function readerOf(url: string): { instanceKey: string; tool: string } | null {
    // The first enabled plugin that matches wins, so their installed order decides between two.
    for (const { instanceKey, enabled } of plugins.installed()) {
      const reader = enabled ? parseMailReader(plugins.manifestOf(instanceKey).mailReader) : null
      if (reader && mailReaderMatches(reader, url)) return { instanceKey, tool: reader.tool }
    }
    return null
  }
  return {
    id: 'mail-messages',
    async get(ref) {
      const [sessionId, url, opened] = (parseJson(ref.id) ?? []) as unknown[]
      if (typeof sessionId !== 'string' || typeof url !== 'string') throw invalidRequest('The id names no mail')
      const reader = readerOf(url)
      const input = { url, opened: opened === true, sessionId }
      // Without a matching reader nothing is called, and the phone gets a block marked as
      // unsupported instead of an error.
      const answer = reader && (await plugins.call(reader.instanceKey, 'tool', reader.tool, input, null))
      const block = { id: 'mail', primitive: 'mail-message', fallbackMarkdown: answer?.text ?? '' }
      const data = answer?.structured ?? { supported: false }
      return { ref, revision: '1', display: { title: 'Mail' }, links: [], blocks: [{ ...block, data }] }
    },
  }
}
