/*
 * Hands the whole store over to `durableTexts`, under the name 'secure'.
 */
import { durableTexts } from './durable-texts.node'
import type { SecureStore } from './secure-store-types'

export const secureStore: SecureStore = durableTexts('secure')
