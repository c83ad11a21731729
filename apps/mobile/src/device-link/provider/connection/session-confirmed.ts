import { Listeners } from '@/lib/listeners'

/** The account has a new access token: a connection that waits for its next attempt need not wait any longer. */
export const sessionConfirmed = new Listeners()
