/** What comes from outside is read by the same rules on phones and computers. */
export * from 'tamber-shared/read-record'
