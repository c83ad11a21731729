/*
 * Checks which errors prove that a thing does not exist on the computer.
 */
import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { isExplicitRemoteNotFoundError } from './remote-not-found'

// The tag counts at the start of the message or right after the invoke prefix, followed by a space
// or the end; a missing handler outweighs even the code.
test.each<[boolean, Error]>([
  [true, new CodedError('NOT_FOUND', 'Unknown session')],
  [true, new Error('[NOT_FOUND] Unknown session')],
  [true, new Error("Error invoking remote method 'local-db:sessions:get': Error: [NOT_FOUND]")],
  [false, new Error('[NOT_FOUND]x')],
  [false, new Error('Session is not in [NOT_FOUND] state')],
  // A computer without the call says nothing about the session.
  [false, new CodedError('NOT_FOUND', 'No local IPC handler for local-db:sessions:get')],
  [false, new CodedError('NOT_FOUND', "No handler registered for 'local-db:sessions:get'")],
])('%s: %s', (isProof, error) => expect(isExplicitRemoteNotFoundError(error)).toBe(isProof))
