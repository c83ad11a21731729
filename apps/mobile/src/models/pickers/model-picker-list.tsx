import { Check } from 'lucide-react-native'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ProviderRecord } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import type { MobileModelOption } from '../catalog/agent-capabilities'
import { useDeviceApiKeyStatus, useDeviceModelPricing } from '../providers/use-device-model-meta'
import { budgetRowDisabled, buildRowMetaLine, presentPickerPrice, providerDisplayTitle } from './model-row-texts'

export interface ModelGroup {
  /** Null where the computer does not say who delivers its models. */
  provider: ProviderRecord | null
  models: readonly MobileModelOption[]
}

interface PickerListProps {
  deviceId: string
  agentKind: AgentKind
  groups: readonly ModelGroup[]
  activeModelId?: string
  activeSourceId: string | null
  disabled?: boolean
  onSelect: (model: MobileModelOption, provider: ProviderRecord | null) => void
  testID: string
}

/** The models of an agent, by who delivers them, with what sets them apart and what they cost. */
export function MobileModelPickerList(props: PickerListProps) {
  const { deviceId, agentKind, groups, activeModelId, activeSourceId, disabled = false, onSelect, testID } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  const pricing = useDeviceModelPricing(deviceId)
  const apiKeyStatus = useDeviceApiKeyStatus(deviceId)
  return groups.map(({ provider, models }) => (
    <ContextSheetGroup
      key={provider?.id ?? ''}
      label={provider ? providerDisplayTitle(provider) : t('session.info.model')}
    >
      {models.map((model) => {
        const lacksKey = budgetRowDisabled(model.id, apiKeyStatus, provider)
        const price = presentPickerPrice({ pricing, provider, modelId: model.id, agentKind })
        const details = lacksKey
          ? [t('models.picker.budgetDisabledHint')]
          : [model.description, buildRowMetaLine(model, provider), price?.amountsLine, price?.discountLabel].filter(
              Boolean,
            )
        const isActive = model.id === activeModelId && (provider?.id ?? null) === activeSourceId
        return (
          <ContextSheetRow
            key={model.id}
            label={model.label}
            detail={details.join('\n')}
            detailLines={details.length}
            disabled={disabled || lacksKey}
            trailing={isActive ? <Check size={iconSize.lg} strokeWidth={iconStroke.medium} color={colors.cta} /> : null}
            onPress={() => onSelect(model, provider)}
            testID={`${testID}.${model.id}`}
          />
        )
      })}
    </ContextSheetGroup>
  ))
}
