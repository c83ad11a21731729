import type { DisabledProviders } from 'model-providers/switched-off'

/** What the owner is signed in to on a computer, and what of it their other devices may use. */
export interface SignIns extends DisabledProviders {
  providerIds: readonly string[]
  /** The models that other devices may use, by provider. */
  lent: Readonly<Record<string, readonly string[]>>
  /** Models of the OpenAI subscription that the account may run at a second, faster speed. */
  ultrafast?: readonly string[]
}

export const FIRST_COMPUTER: SignIns = {
  providerIds: ['anthropic', 'openai', 'xai', 'zq'],
  lent: {},
  ultrafast: ['gpt-6-codex'],
  disabledModels: { 'openai:gpt-6-spark': true },
}

/** Anthropic serves this computer alone. */
export const OTHER_COMPUTERS: SignIns = {
  providerIds: ['anthropic', 'openai'],
  lent: { openai: ['gpt-6-spark'] },
}

/** A store's key: nobody has signed in to anything here yet. */
export const NEVER_SIGNED_IN = 'never signed in'
/** What comes with the product works from the start. */
export const NEW_COMPUTER: SignIns = { providerIds: ['zq'], lent: {} }
