/*
 * Puts a conflict into words: `clashingFields` picks the fields, and each label and value is taken
 * from the newer panel, while the draft only helps to find them.
 */
import type { Translate } from '@/i18n/translator'
import { resolveRemoteText } from '@/resources/remote-text'
import { readCompanionModelChain } from '../models/model-chain'
import type { CompanionProfilePanel, FormValues } from './profile-data'
import { clashingFields } from './profile-draft'

/** What the computer has in the fields that were changed on both sides, in words. */
export function clashingTexts(
  shown: CompanionProfilePanel,
  newer: CompanionProfilePanel,
  draft: FormValues,
  { t, language }: { t: Translate; language: string },
): { label: string; text: string }[] {
  return clashingFields(shown, newer, draft).map((id) => {
    const field = newer.action?.fields.find((one) => one.id === id)
    const value = newer.values[id] ?? ''
    const option = field?.options?.find((one) => one.value === value)
    const chain = id === 'modelChain' ? readCompanionModelChain(value).map(({ model }) => model) : null
    const isPicture = id === 'avatarImageBase64' || id === 'portrait'
    // The order matters: a switch reads as on or off, a model chain as its models joined by
    // commas, a picture as a fixed phrase, and the rest as it is.
    const text =
      typeof value === 'boolean'
        ? t(`devices.companionProfile.${value ? 'on' : 'off'}`)
        : (chain?.join(', ') ?? (isPicture ? t('devices.companionProfile.anotherPicture') : value))
    // An option's label wins over the raw value.
    return {
      label: resolveRemoteText(field?.label, language),
      text: resolveRemoteText(option?.label, language) || text,
    }
  })
}
