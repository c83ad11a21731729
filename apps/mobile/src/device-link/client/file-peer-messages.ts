export * from 'tamber-shared/file-peer-messages'
