/** Phones and computers name the peers of shared tasks and provider shares alike. */
export * from 'tamber-shared/sharing/scoped-peers'
