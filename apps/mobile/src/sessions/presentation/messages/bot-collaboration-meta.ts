/** Computers and the chat service describe the work of several bots alike. */
export * from 'tamber-shared/bot-groups/collaboration-meta'
