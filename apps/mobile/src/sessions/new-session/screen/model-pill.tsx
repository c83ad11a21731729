/*
 * Shows the draft's model as a pill in the composer. The provider is looked up among those of the
 * computer that the agent runs on, then the model in that provider's catalogue, and label, mark
 * and speed icon follow from both. It keeps no state: a press goes straight to the caller.
 */
import { Cpu } from 'lucide-react-native'
import { findCatalogModel } from 'model-providers/catalog-models'
import { useTranslation } from '@/i18n/use-translation'
import { MobileModelIconMark } from '@/models/marks/provider-mark'
import { ModelSpeedIcon } from '@/models/marks/speed-icon'
import { providersOfAgent } from '@/models/other-computers/agent-place'
import { useTheme } from '@/theme/theme-provider'
import { iconSize } from '@/theme/tokens'
import { ComposerRuntimePill } from '../../session-screen/settings/composer-runtime-pills'
import { modelLabelOf } from '../runtime/choose-runtime'
import type { NewSessionChoices } from './use-new-session-choices'

interface PillProps {
  choices: NewSessionChoices
  disabled: boolean
  onPress: () => void
}

/** The model that the task begins with, who delivers it, and whether it is another computer's or a fast one. */
export function ModelPill({ choices, disabled, onPress }: PillProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { device, draft, known } = choices
  // The default turns a missing `agentDeviceId` into null. Without it, the `!== null` test for the
  // mark would take undefined for another computer.
  const { agentKind, model: modelId, providerId, fastMode, agentDeviceId = null } = draft
  const provider = providersOfAgent(device?.deviceId ?? '', agentDeviceId).find(({ id }) => id === providerId)
  // An unknown provider leaves the model undefined too, and then no mark is drawn. With
  // `agentDeviceId` null the catalogue name is passed over for the label, and `modelLabelOf`
  // decides before the translated prompt does.
  const model = provider && findCatalogModel(provider, modelId, agentKind)
  // Another computer's model has a name there only.
  const label = (agentDeviceId && model?.name) || modelLabelOf(known, draft) || t('session.new.chooseModel')
  return (
    <ComposerRuntimePill
      label={label}
      accessibilityLabel={t('session.new.modelAccessibility', { model: label })}
      icon={Cpu}
      mark={
        provider && modelId ? (
          <MobileModelIconMark
            icon={model?.icon}
            {...{ providerId, name: provider.name, routing: provider.routing, logoKind: provider.logoKind }}
            remote={agentDeviceId !== null}
          />
        ) : undefined
      }
      trailing={fastMode ? <ModelSpeedIcon mode={fastMode} size={iconSize.sm} color={colors.textSecondary} /> : null}
      disabled={disabled || !device}
      onPress={onPress}
      testID="newSession.modelPill"
    />
  )
}
