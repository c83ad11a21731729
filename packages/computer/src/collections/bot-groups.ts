import type { CreateCollection } from './collection.ts'

/** Groups of this computer's helpers, and its part in groups that live in the cloud. */
export const createBotGroups: CreateCollection = ({ groups }) => ({
  id: 'bot-groups',
  info: () => ({
    ...{ id: 'bot-groups', resourceKind: 'bot-group' },
    title: { fallback: 'Groups', translations: { 'zh-CN': '群组' } },
    actions: [{ id: 'create', label: 'Create' }],
  }),
  list: () => groups.list(),
  get: ({ id }, { client }) => groups.get(id, client.primitives),
  invoke: (request) => groups.invoke(request),
})
