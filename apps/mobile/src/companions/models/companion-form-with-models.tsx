import { CompanionProfileForm } from '../form/companion-profile-form'
import type { CompanionProfilePanel, FormValues } from '../profile/profile-data'
import { CompanionModelChain } from './companion-model-chain'

interface FormProps {
  /** The companion's own computer. */
  deviceId: string
  panel: CompanionProfilePanel
  values: FormValues
  onChange(values: FormValues): void
  /** Of the models alone; `onChange` where nobody needs to know the difference. */
  onChangeModels?(values: FormValues): void
  onPickModel(position: number): void
  disabled: boolean
}

const CHAIN_FIELDS = ['modelChain', 'followsDefault']

/** A form of the computer, with the models as a list that can be arranged instead of as the text that it sends. */
export function CompanionFormWithModels({ deviceId, onChangeModels, onPickModel, ...form }: FormProps) {
  const { panel, values, onChange, disabled } = form
  const { action } = panel
  if (!action?.fields.some(({ id }) => id === 'modelChain')) return <CompanionProfileForm {...form} />
  const others = { ...action, fields: action.fields.filter(({ id }) => !CHAIN_FIELDS.includes(id)) }
  return (
    <>
      <CompanionProfileForm {...form} panel={{ ...panel, action: others }} />
      <CompanionModelChain
        {...{ deviceId, values, disabled }}
        onChange={onChangeModels ?? onChange}
        onPick={onPickModel}
      />
    </>
  )
}
