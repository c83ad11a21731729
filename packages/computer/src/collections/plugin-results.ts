/*
 * Serves the cards that plugins have put into conversations and passes actions on them back to the
 * plugin that owns the card. Cards without an owner are read from the store, so they can still be
 * shown but no longer acted on.
 */
import { asRecord } from 'tamber-shared/read-record'
import type { OpenRecord } from 'tamber-shared/records'
import { unknownId } from '../refusal.ts'
import type { CreateCollection } from './collection.ts'

/** Cards that are no plugin's any more, by the JSON of the task's id and the card's. */
export type PluginCards = Record<string, OpenRecord[]>

/** What plugins put into conversations. */
export const createPluginResults: CreateCollection = ({ store, plugins, sentFiles }) => {
  return {
    id: 'plugin-results',
    async get(ref) {
      const owner = plugins.ownerOfCard(ref.id)
      const blocks = owner
        ? await plugins.call(owner, 'card', ref.id)
        : store.value<PluginCards>('plugin cards', {})[ref.id]
      if (!blocks) throw unknownId('card')
      return { ref, revision: '1', display: { title: 'Result' }, links: [], blocks }
    },
    async invoke({ resourceRef, actionId, input = {} }) {
      const cardId = resourceRef?.id ?? ''
      const owner = plugins.ownerOfCard(cardId)
      if (!owner) throw unknownId('card')
      // Looked up together with the owner and before the plugin is called.
      const { pageId } = plugins.pages.find(input.pageId, owner)
      // The phone sends a link to a file. It is replaced by the file's name and size, so the
      // plugin does not get the link in this field.
      const { mailAttachment } = input
      await plugins.call(
        owner,
        'act',
        cardId,
        actionId,
        {
          ...input,
          ...(mailAttachment !== undefined && { mailAttachment: await receive(asRecord(mailAttachment) ?? {}) }),
        },
        pageId,
      )
      return { effects: [] }
    },
  }

  /** The file that the phone has left for this card. */
  async function receive({ url, name }: OpenRecord) {
    // Must finish first, since the next line looks the file up by the same path.
    await sentFiles.fetch([{ path: url }])
    const [file] = sentFiles.of([{ name, path: url }])
    if (!file) throw unknownId('attachment')
    return { name: file.name, bytes: file.size }
  }
}
