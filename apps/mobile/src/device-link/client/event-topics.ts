export * from 'tamber-shared/event-topics'
