/** What the user has switched off on a computer. Models stand under "provider:model". */
export interface DisabledProviders {
  disabledProviders?: Readonly<Record<string, boolean>>
  disabledModels?: Readonly<Record<string, boolean>>
}

/**
 * Object.hasOwn keeps inherited names such as "constructor" from being read as flags, and a stored
 * false counts the same as a missing entry.
 */
const isOn = (flags: Readonly<Record<string, boolean>> | undefined, key: string) =>
  flags !== undefined && Object.hasOwn(flags, key) && flags[key] === true

export const isProviderDisabled = (overrides: DisabledProviders | undefined, providerId: string): boolean =>
  isOn(overrides?.disabledProviders, providerId)

/**
 * A switched-off provider does not show here; callers ask isProviderDisabled for that.
 */
export const isModelDisabled = (
  overrides: DisabledProviders | undefined,
  providerId: string,
  modelId: string,
): boolean => isOn(overrides?.disabledModels, `${providerId}:${modelId}`)
